export { assertNever } from "./assert-never.ts";
export { deepEqualJson } from "./deep-equal.ts";
export { deepFreeze } from "./deep-freeze.ts";
export { decodeFileName, encodeFileName } from "./file-name.ts";
export { hasIntrinsicConstructor } from "./intrinsic-constructor.ts";
export { isJsonValue, type JsonObject, type JsonValue, snapshotJsonValue } from "./json-value.ts";
export { PartialArguments } from "./partial-arguments.ts";
export { SharedRequest } from "./shared-request.ts";
export { sleep, waitFor } from "./wait.ts";
