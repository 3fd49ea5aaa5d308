export { record, type RecordingRuntime, type RecordOptions } from "./record.ts";
export { DEFAULT_OMIT, omitPath, type RecordedRun, type RunRecording, runRequestHash } from "./recording.ts";
export { createReplayRuntime, type ReplayOptions, type ReplayRuntime } from "./replay-runtime.ts";
