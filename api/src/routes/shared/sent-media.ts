/*
 * Checks the base64 files and images that go along with a message, at most ten of each.
 */
import { z } from "zod";

const MEGABYTE = 1024 * 1024;
export const MAX_MESSAGE_BYTES = 32 * MEGABYTE;
const MOST_UPLOADS = 10;

/**
 * Base64 turns 3 bytes into 4 characters, padding included: 5 MB, or 5242880 bytes, may take
 * 6990508 characters.
 */
const base64Of = (bytes: number) => z.base64().max(Math.ceil(bytes / 3) * 4);

const File = z.object({
  name: z.string().trim().min(1).max(200),
  mime: z.string().max(200).optional(),
  data: base64Of(20 * MEGABYTE),
});

const Image = z.object({
  mime: z
    .string()
    .toLowerCase()
    .regex(/^image\/(?:png|jpeg|gif|webp)$/, "图片只能是 PNG、JPEG、GIF 或 WebP"),
  data: base64Of(5 * MEGABYTE).min(1),
});

/** What a person sends along with their words, in base64. */
export const SentMedia = z.object({
  files: z.array(File).max(MOST_UPLOADS).optional(),
  images: z.array(Image).max(MOST_UPLOADS).optional(),
});
