/*
 * Settings of the file tools: switches for the tools to offer, and limits for reading. Each field
 * has a default, so a configuration that is left out resolves to every tool on and reads of at
 * most 2000 lines or 51200 bytes.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

/**
 * A limit of 0 would leave a read nothing to show, so 1 is the smallest value.
 */
const positive = (): Schema<number> => Schema.natural().min(1);

export const Config = Schema.object({
  read: Schema.boolean().default(true).description("Offers the tool that reads text files."),
  readImage: Schema.boolean().default(true).description("Offers the tool that shows images to models that can see."),
  write: Schema.boolean().default(true).description("Offers the tool that writes whole files."),
  edit: Schema.boolean().default(true).description("Offers the tool that replaces text in a file."),
  applyPatch: Schema.boolean().default(true).description("Offers the tool that changes several files at once."),
  readLimit: positive().default(2000).description("The most lines that one read shows."),
  readMaxLineLength: positive().default(2000).description("The characters that a read shows of one line."),
  readMaxBytes: positive()
    .default(50 * 1024)
    .description("The most bytes that one read shows."),
  readStreamMinSize: positive()
    .default(1024 * 1024)
    .description("From this size in bytes on, a file is read piece by piece."),
}).default({});

export type FileToolsConfig = Resolved<typeof Config>;
