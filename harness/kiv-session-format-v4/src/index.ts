export { v4Codec } from "./codec.ts";
export { decodeHeader, encodeCurrentHeader, type RestoredHeader, type SessionHeaderLine } from "./header-line.ts";
export { assertReleasedV4Relationships } from "./relationships.ts";
export { assertV4RowAdmission } from "./row-admission.ts";
export { encodeCurrentEvent, type SessionEventRow } from "./row.ts";
