import { constants, open } from "node:fs/promises";
import { basename } from "node:path";
import { scrubSecrets } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import { sniffMedia, type MediaKind } from "./media.ts";

const HEAD_BYTES = 64 * 1024;
const TEXT_CHARS = 10_000;

export type FileReading = { name: string; bytes: number } & (MediaKind | { text: string; truncated: boolean });

/** The beginning of a text, or the kind of a picture or video. `path` is a real path that has been judged. */
export async function readLocalFile(path: string): Promise<FileReading> {
  // A link that was put in its place since is not followed, and a pipe is not waited for.
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const stats = await file.stat();
  if (!stats.isFile()) throw new Error("这不是一个文件。");
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES));
  const head = buffer.subarray(0, bytesRead);
  const facts = { name: basename(path), bytes: stats.size };
  const media = sniffMedia(head);
  if (media) return { ...facts, ...media };
  if (head.includes(0)) throw new Error("这个文件不是文字、图片或视频，读不了。");
  const { text } = scrubSecrets(new TextDecoder().decode(head));
  return { ...facts, text: cutText(text, TEXT_CHARS), truncated: text.length > TEXT_CHARS || stats.size > bytesRead };
}
