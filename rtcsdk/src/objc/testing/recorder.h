// A delegate that writes down all it is told.
#pragma once

#import <VoctaRtcEngineKit/VoctaRtcEngineKit.h>

#include <concepts>
#include <mutex>
#include <string>
#include <vector>

// Holds one line for each event: its name and its values. For any thread.
class Journal {
 public:
  void note(std::string line, auto... values) {
    ((line += " " + describe(values)), ...);
    add(std::move(line));
  }

  // Runs the main queue, and then returns all lines. One from another thread ends in " (elsewhere)".
  std::vector<std::string> take();
  // Runs the main queue until a line begins with `beginning`, and forgets that line. Returns an empty text
  // when none comes.
  std::string waitFor(const std::string& beginning);

 private:
  static std::string describe(std::integral auto number) { return std::to_string(number); }
  static std::string describe(CGSize size);
  static std::string describe(NSString* text);
  static std::string describe(NSData* data);
  static std::string describe(NSArray* speakers);
  static std::string describe(VoctaRtcStats* stats);
  static std::string describe(VoctaRtcLocalVideoStats* stats);
  static std::string describe(VoctaRtcRemoteVideoStats* stats);
  static std::string list(auto... numbers);

  void add(std::string line);

  std::mutex m_lock;
  std::vector<std::string> m_lines;
};

// An event's name is its selector without "rtcEngine:", up to the first colon.
@interface Recorder : NSObject <VoctaRtcEngineDelegate> {
  Journal* _journal;
}
- (instancetype)initWithJournal:(Journal*)journal;
@end
