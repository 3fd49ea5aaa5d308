import { z } from "zod";

const MEGABYTE = 1024 * 1024;
export const MAX_MESSAGE_BYTES = 32 * MEGABYTE;
const MOST_UPLOADS = 10;

const base64Of = (bytes: number) => z.base64().max(Math.ceil(bytes / 3) * 4);
const Id = z.string().trim().min(1).max(200);
const Title = z.string().trim().max(200);

const File = z.object({ name: Title.min(1), mime: z.string().max(200).optional(), data: base64Of(20 * MEGABYTE) });

const Image = z.object({
  mime: z
    .string()
    .toLowerCase()
    .regex(/^image\/(?:png|jpeg|gif|webp)$/, "图片只能是 PNG、JPEG、GIF 或 WebP"),
  data: base64Of(5 * MEGABYTE).min(1),
});

const Said = z.object({
  text: z.string().max(100_000).optional(),
  files: z.array(File).max(MOST_UPLOADS).optional(),
  images: z.array(Image).max(MOST_UPLOADS).optional(),
});

export const TurnBody = Said.extend({
  regenerate: z.boolean().optional(),
  target: Id.optional(),
  model: Id.optional(),
  reasoning_effort: z.string().max(20).optional(),
  web_search: z.boolean().optional(),
  knowledge: z.boolean().optional(),
});

export const HandOffBody = Said.extend({ position_id: Id, role_id: Id.optional() });
export const NewSessionBody = z.object({ title: Title.optional() });
export const RenameBody = z.object({ title: Title.min(1) });
