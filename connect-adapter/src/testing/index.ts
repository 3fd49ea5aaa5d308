export { type Cassette, CassetteMissError, createRecordingFetch, createReplayFetch } from "./cassette.ts";
export { SecretRegistry } from "./secret-registry.ts";
