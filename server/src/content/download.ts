import { ContentPackError } from "@plenvaro/skills/content";
import { createPublicFetch, type PageFetch } from "@plenvaro/web-pages";
import { messageOf } from "@quorvane-ai/kiv-error";

/** Everything that is downloaded here is text. */
const MOST_BYTES = 8 * 1024 * 1024;
const MOST_REDIRECTS = 3;

type Answer = Awaited<ReturnType<PageFetch>>;

/** Only the first address is the operator's own. Where that redirects to has to be a public one. */
export async function fetchAddress(
  address: string,
  { signal, headers = {} }: { signal: AbortSignal; headers?: Record<string, string> },
): Promise<Buffer> {
  const request = { signal, headers, redirect: "manual" } as const;
  const outside = createPublicFetch();
  async function follow(): Promise<Answer> {
    let url = address;
    let answer: Answer = await fetch(url, request);
    for (let hop = 0; hop < MOST_REDIRECTS; hop += 1) {
      const location = answer.headers.get("location");
      if (location === null || answer.status < 300 || answer.status > 399) break;
      await answer.body?.cancel();
      url = new URL(location, url).href;
      answer = await outside.fetch(url, request);
    }
    return answer;
  }
  return fetchBytes(address, follow).finally(outside.close);
}

/** The body of a success. Every other ending is `fetch_failed`, and names `place`. */
export async function fetchBytes(place: string, request: () => Promise<Answer>): Promise<Buffer> {
  try {
    const answer = await request();
    if (answer.status >= 200 && answer.status < 300) return await cappedBodyOf(answer);
    await answer.body?.cancel();
    throw new Error(`HTTP ${answer.status}`);
  } catch (error) {
    throw new ContentPackError("fetch_failed", `${place}：${messageOf(error)}`);
  }
}

async function cappedBodyOf({ body }: Answer): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MOST_BYTES) throw new Error("文件太大");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
