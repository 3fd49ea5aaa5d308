import type { JsonFileForm } from "@plenvaro/core";
import { z } from "zod";
import { ContentFileSchema, ContentManifestSchema } from "./manifest.ts";

const text = z.string();

const AppliedVersion = z.object({
  version: text,
  sha256: text,
  files: z.array(ContentFileSchema),
  applied_at: text,
  /** Of the manifest that it was applied from. */
  serial: z.number(),
  by: text,
  upstream_published_at: text.optional(),
  title: text,
});

const Item = z.looseObject({
  /** Without one, the version that ships with the software is in use. */
  current: AppliedVersion.optional(),
  previous: AppliedVersion.optional(),
  /** The one that was rolled back, and is not offered again. */
  skipped_version: text.optional(),
  open_conflicts: z.array(text).optional(),
});

/** Beside its items, by id, it holds whatever its updater keeps there. */
const Workspace = z.looseObject({ items: z.record(text, Item) });

const Global = z.object({
  max_serial: z.number().optional(),
  manifest: ContentManifestSchema.optional(),
  last_checked_at: text.optional(),
});

export type AppliedVersion = z.infer<typeof AppliedVersion>;
export type ItemRecord = z.infer<typeof Item>;
export type WorkspaceRecord = z.infer<typeof Workspace>;
export type GlobalRecord = z.infer<typeof Global>;

export const GLOBAL_FORM: JsonFileForm<GlobalRecord> = { initial: {}, parse: (json) => Global.parse(json) };
export const WORKSPACE_FORM: JsonFileForm<WorkspaceRecord> = {
  initial: { items: {} },
  parse: (json) => Workspace.parse(json),
};
