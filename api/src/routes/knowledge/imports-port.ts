import type { Actor } from "@plenvaro/contracts";
import type { KnowledgeRecheck, KnowledgeSource } from "@plenvaro/knowledge";
import type { PackImport, PackInput, TidyResult } from "@plenvaro/knowledge/imports";
import { z } from "zod";

const MOST_SOURCES = 20;
const link = z.url({ protocol: /^https?$/ }).max(2000);

export const NewImportBody = z
  .object({
    urls: z.array(link).max(MOST_SOURCES).default([]),
    /** Uploads, by their source's id or their file name. */
    attachments: z.array(z.string().trim().min(1).max(200)).max(MOST_SOURCES).default([]),
  })
  .refine(({ urls, attachments }) => urls.length + attachments.length > 0, "至少要给一份资料");

export const PackFilesBody = z.object({
  files: z.array(z.object({ path: z.string().min(1).max(500), content: z.string() })).max(2000),
});

export const RecheckVerdictBody = z.object({
  resolution: z.enum(["unchanged", "changed", "unsure"]),
  /** With "changed": what holds now. Without it the card is retired. */
  statement: z.string().trim().min(1).max(4000).optional(),
});

export interface ImportView {
  id: string;
  state: "running" | "done" | "failed";
  /** How many cards it made. */
  learned: number;
  summary?: string;
}

export interface ImportsPort {
  /** A sheet's questions and answers are imported in the background, as `import_id`. */
  upload(
    actor: Actor,
    file: { filename: string; bytes: Uint8Array },
  ): Promise<KnowledgeSource & { import_id?: string }>;
  importPack(actor: Actor, input: PackInput): Promise<PackImport>;
  start(actor: Actor, request: z.infer<typeof NewImportBody>): ImportView;
  /** Newest first. */
  list(page: { after?: string; limit: number }): ImportView[];
  get(id: string): ImportView & { card_ids: string[] };
  retry(actor: Actor, id: string): ImportView;
  tidy(actor: Actor): Promise<TidyResult & { message: string }>;
  /** Of the cards that the actor may read. */
  rechecks(actor: Actor, status: KnowledgeRecheck["status"]): (KnowledgeRecheck & { statement: string })[];
  resolveRecheck(actor: Actor, id: string, verdict: z.infer<typeof RecheckVerdictBody>): Promise<KnowledgeRecheck>;
}
