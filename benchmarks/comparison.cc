// The `main` of every benchmark. The rows are added to the file that RTC_BENCH_TABLE names, else printed.
#include "benchmarks/comparison.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <vector>

namespace comparison {
namespace {

struct Figure {
  double value;
  bool is_seconds;
};
using Figures = std::map<std::string, Figure>;

std::vector<Row>& AllRows() {
  static std::vector<Row> rows;
  return rows;
}

// The field's name depends on the version of Google Benchmark.
bool HasFailed(const auto& run) {
  if constexpr (requires { run.skipped; }) {
    return run.skipped != 0;
  } else {
    return run.error_occurred;
  }
}

class KeepingReporter : public benchmark::ConsoleReporter {
 public:
  KeepingReporter() : ConsoleReporter(OO_Tabular) {}

  void ReportRuns(const std::vector<Run>& runs) override {
    ConsoleReporter::ReportRuns(runs);
    for (const Run& run : runs) {
      if (HasFailed(run)) has_failed = true;
      if (HasFailed(run) || run.run_type != Run::RT_Iteration) continue;
      const std::string name =
          run.run_name.function_name + (run.run_name.args.empty() ? "" : "/" + run.run_name.args);
      const auto iterations = static_cast<double>(run.iterations);
      figures[name] = {run.cpu_accumulated_time / iterations, true};
      figures[name + ":real"] = {run.real_accumulated_time / iterations, true};
      for (const auto& [counter, value] : run.counters) figures[name + ":" + counter] = {value, false};
    }
  }

  Figures figures;
  bool has_failed = false;
};

std::string Text(double value, const char* unit = "") {
  char text[32];
  std::snprintf(text, sizeof text, std::abs(value) < 1000 ? "%.3g%s" : "%.0f%s", value, unit);
  return text;
}

std::string Text(const Figure& figure) {
  if (!figure.is_seconds) return Text(figure.value);
  if (figure.value < 1e-6) return Text(figure.value * 1e9, " ns");
  return figure.value < 1e-3 ? Text(figure.value * 1e6, " us") : Text(figure.value * 1e3, " ms");
}

std::string Verdict(const Goal& goal, double value) {
  if (goal.kind == Goal::kNone) return "";
  const bool is_met = goal.kind == Goal::kAtMost ? value <= goal.limit : value >= goal.limit;
  return (goal.kind == Goal::kAtMost ? "<= " : ">= ") + Text(goal.limit) + (is_met ? "" : "  MISSED");
}

void PrintLine(FILE* table, const std::string& what, const std::string& ours, const std::string& peer,
               const std::string& ratio, const std::string& goal) {
  std::fprintf(table, "%-78s %10s %10s %7s  %s\n", what.c_str(), ours.c_str(), peer.c_str(), ratio.c_str(),
               goal.c_str());
}

// Returns false when a figure is missing.
bool PrintRow(FILE* table, const Row& row, const Figures& figures) {
  if (!figures.contains(row.ours) || !(row.peer.empty() || figures.contains(row.peer))) return false;
  const Figure& ours = figures.at(row.ours);
  if (row.peer.empty()) {
    PrintLine(table, row.what, Text(ours), "", "", Verdict(row.goal, ours.value));
    return true;
  }
  const Figure& peer = figures.at(row.peer);
  const double ratio = ours.value / peer.value;
  PrintLine(table, row.what, Text(ours), Text(peer), std::isfinite(ratio) ? Text(ratio) : "",
            Verdict(row.goal, ratio));
  return true;
}

bool PrintTable(const Figures& figures, bool is_filtered) {
  const char* path = std::getenv("RTC_BENCH_TABLE");
  FILE* table = path ? std::fopen(path, "a") : stdout;
  if (!table) return false;
  if (std::ftell(table) == 0 || !path) PrintLine(table, "what", "ours", "peer", "ratio", "goal");
  bool is_whole = true;
  for (const Row& row : AllRows()) {
    if (PrintRow(table, row, figures) || is_filtered) continue;
    std::fprintf(stderr, "No such figure: %s or %s\n", row.ours.c_str(), row.peer.c_str());
    is_whole = false;
  }
  if (path) std::fclose(table);
  return is_whole;
}

}  // namespace

void AddRow(Row row) { AllRows().push_back(std::move(row)); }

}  // namespace comparison

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 1;
  comparison::KeepingReporter reporter;
  benchmark::RunSpecifiedBenchmarks(&reporter);
  const bool is_whole = comparison::PrintTable(reporter.figures, !benchmark::GetBenchmarkFilter().empty());
  return is_whole && !reporter.has_failed ? 0 : 1;
}
