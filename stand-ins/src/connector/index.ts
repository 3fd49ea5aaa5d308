export { MockRevevConnector, type MockConnectorOptions } from "./mock-revev-connector.ts";
export { type AuditRow, type Observation, ObservationLog } from "./observation-log.ts";
export { asEmail, type InboundMail, type StoredMail, SUPPORT_ADDRESS } from "./world/mail.ts";
export type { StandInMessage, StandInOrder, StandInState } from "./world/state.ts";
