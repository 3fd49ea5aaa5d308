import type { UnitDescriptor, UnitLayout } from "@quorvane-ai/kiv-storage";

/** Checks stored values, and may bring those of older versions into today's form. Every plaxen schema is one. */
export interface RecordSchema<T> {
  readonly "~standard": { validate(stored: unknown): RecordResult<T> };
}

type RecordResult<T> =
  | { readonly value: T; readonly issues?: undefined }
  | { readonly issues: readonly { readonly message: string }[] };

/** What a domain stores: the records of each table, and one global record. Name and version mark the stored data. */
export interface DomainSpec<Tables, Global> {
  readonly name: string;
  readonly version: number;
  readonly tables: { readonly [Name in keyof Tables]: RecordSchema<Tables[Name]> };
  readonly global?: RecordSchema<Global>;
  readonly layout?: UnitLayout;
  /** Older versions whose data the schemas still accept. */
  readonly compatibleVersions?: readonly number[];
}

/** What a storage backend has to know of a domain. */
export function descriptorOf(spec: DomainSpec<unknown, unknown>): UnitDescriptor {
  return {
    name: spec.name,
    version: spec.version,
    tables: Object.keys(spec.tables),
    hasGlobal: spec.global !== undefined,
    ...(spec.layout !== undefined && { layout: spec.layout }),
    ...(spec.compatibleVersions !== undefined && { compatibleVersions: spec.compatibleVersions }),
  };
}
