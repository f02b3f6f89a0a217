#pragma once

namespace VoctaRTC {

// What the trace says of a stream, where playout and recording have their own words.
struct StreamTextsMac {
  const char* format;
  const char* no_stereo;
  const char* no_worker;
  const char* no_converter;
  const char* no_io_proc;
  const char* not_started;
  const char* io_proc_stuck;
  const char* io_proc_not_stopped;
  const char* io_proc_not_destroyed;
  const char* worker_stuck;
  const char* stopped;
  const char* removed;
  const char* error_pending;
};

inline constexpr StreamTextsMac kPlayoutTexts = {
    .format = "Ouput stream format:",
    .no_stereo = "Stereo playout unavailable on this device",
    .no_worker = " Render CreateThread() error",
    .no_converter = "Error in AudioConverterNew(&_outDesiredFormat, &_outStreamFormat, &_renderConverter)",
    .no_io_proc = "Error in AudioDeviceCreateIOProcID(_outputDeviceID, deviceIOProc, this, &_deviceIOProcID)",
    .not_started = "Error in AudioDeviceStart(_outputDeviceID, _deviceIOProcID)",
    .io_proc_stuck = " Timed out stopping the render IOProc. We may have failed to detect a device removal.",
    .io_proc_not_stopped = "Error in AudioDeviceStop(_outputDeviceID, _deviceIOProcID)",
    .io_proc_not_destroyed = "Error in AudioDeviceDestroyIOProcID(_outputDeviceID, _deviceIOProcID)",
    .worker_stuck = " Timed out waiting for the render worker thread to stop.",
    .stopped = "Playout stopped",
    .removed = "Render device is not alive (probably removed)",
    .error_pending = "  pending playout error exists",
};

inline constexpr StreamTextsMac kRecordingTexts = {
    .format = " Input stream format:",
    .no_stereo = "Stereo recording unavailable on this device",
    .no_worker = " Capture CreateThread() error",
    .no_converter = "Error in AudioConverterNew(&_inStreamFormat, &_inDesiredFormat, &_captureConverter)",
    .no_io_proc =
        "Error in AudioDeviceCreateIOProcID(_inputDeviceID, inDeviceIOProc, this, &_inDeviceIOProcID)",
    .not_started = "Error in AudioDeviceStart(_inputDeviceID, _inDeviceIOProcID)",
    .io_proc_stuck = " Timed out stopping the capture IOProc. We may have failed to detect a device removal.",
    .io_proc_not_stopped = "Error in AudioDeviceStop(_inputDeviceID, _inDeviceIOProcID)",
    .io_proc_not_destroyed = "Error in AudioDeviceDestroyIOProcID(_inputDeviceID, _inDeviceIOProcID)",
    .worker_stuck = " Timed out waiting for the capture worker thread to stop.",
    .stopped = " Recording stopped",
    .removed = "Capture device is not alive (probably removed)",
    .error_pending = "  pending recording error exists",
};

}  // namespace VoctaRTC
