import { cutText } from "../text/cut-text.ts";
import { recordOf, recordsOf, textOf } from "../text/lenient.ts";

export const SOCIAL_DM_REPLY_FORM = "social_dm_reply";
export const SOCIAL_REPLY_IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const;

/** The id names a stored file, so it holds nothing that a path gives a meaning to. */
export const SOCIAL_REPLY_IMAGE_ID = /^rimg_[\w-]{1,64}$/;

const IMAGE_NAME_MAX = 200;

/** How many images a reply can carry. A channel that isn't listed takes none, and neither does any direct message. */
const REPLY_IMAGE_LIMITS = new Map([
  ["x", 4],
  ["threads", 4],
  ["facebook", 1],
  ["facebook_group", 1],
  ["linkedin", 1],
  ["reddit", 1],
]);

export interface SocialDmReplyPayload {
  form: typeof SOCIAL_DM_REPLY_FORM;
  dm_origin: { platform: string; account_id: string; external_thread_id: string; counterpart_handle: string };
  thread_id: string;
  body: { text: string };
}

export interface SocialReplyImage {
  id: string;
  name: string;
  mime: (typeof SOCIAL_REPLY_IMAGE_TYPES)[number];
  bytes: number;
  width?: number;
  height?: number;
}

export function isSocialDmReplyPayload(value: unknown): value is SocialDmReplyPayload {
  const { form, dm_origin, thread_id, body } = recordOf(value);
  const { platform, account_id, external_thread_id, counterpart_handle } = recordOf(dm_origin);
  const texts = [platform, account_id, external_thread_id, counterpart_handle, thread_id, recordOf(body).text];
  return form === SOCIAL_DM_REPLY_FORM && texts.every((text) => typeof text === "string");
}

/** The usable images of a payload, which a person may have edited. */
export function socialReplyImagesOf(payload: unknown): SocialReplyImage[] {
  return recordsOf(recordOf(payload).images).flatMap((image) => {
    const id = textOf(image.id);
    const mime = SOCIAL_REPLY_IMAGE_TYPES.find((type) => type === image.mime);
    if (!SOCIAL_REPLY_IMAGE_ID.test(id) || mime === undefined) return [];
    const { bytes, width, height } = image;
    const name = textOf(image.name);
    return {
      id,
      name: name.trim() === "" ? id : cutText(name, IMAGE_NAME_MAX),
      mime,
      bytes: typeof bytes === "number" ? bytes : 0,
      ...(typeof width === "number" && { width }),
      ...(typeof height === "number" && { height }),
    };
  });
}

export function socialReplyImageLimit(channel: string, surface: "dm" | "reply" = "reply"): number {
  return surface === "dm" ? 0 : (REPLY_IMAGE_LIMITS.get(channel) ?? 0);
}

/** Tells the agent why its images stay behind. Nothing where the channel takes them. */
export function socialReplyNoImageSay(channel: string, label: string, surface?: "dm" | "reply"): string | undefined {
  if (socialReplyImageLimit(channel, surface) > 0) return undefined;
  return surface === "dm"
    ? `${textOf(label)} 的私信这一版只发文字（私信不走网页那一路）`
    : `${textOf(label)} 的回复不能带图（平台不支持）`;
}
