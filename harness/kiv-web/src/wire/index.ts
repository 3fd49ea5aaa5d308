// What the providers share in talking to the outside.
export { firstSources, recordsIn, sourceOf, textOf } from "./answer-fields.ts";
export { maskSecrets, secretsInAddress } from "./mask-secrets.ts";
export { messagesSearchBody, messagesSearchSources } from "./messages-search.ts";
export { readCapped } from "./read-capped.ts";
export { callService, jsonOf, type ServiceAnswer, ServiceError, type ServiceRequest } from "./service-call.ts";
