export { DomainError, type DomainErrorCode, type DomainErrorOptions } from "./domain-error.ts";
export { Domain } from "./domain.ts";
export { type DomainChange, DomainFacility, type DomainRoutes } from "./facility.ts";
export { GlobalRecord } from "./global-record.ts";
export { apply, Config, inject, name } from "./plugin.ts";
export { descriptorOf, type DomainSpec, type RecordSchema } from "./spec.ts";
export { DomainTable } from "./table.ts";
