import { cutText } from "../text/cut-text.ts";
import { normalizedTextOf, recordOf, textOf, textsOf } from "../text/lenient.ts";
import { plainHost, siteLabelOf, webAddressOf } from "./hosts.ts";
import { CAPTCHA_ADDRESS, LOGIN_ADDRESS, LOGIN_TEXT, ROBOT_CHECK_TEXT, VERIFICATION_FRAME } from "./wall-patterns.ts";

/** A wall has little to say. On a longer page the same words are content, and only the title is searched. */
export const SHORT_PAGE_CHARS = 1_500;

/** A wall names itself early in an address. What follows is tokens. */
const ADDRESS_CHARS = 2_000;

export type WallKind = "captcha" | "login_wall" | "robot_check";

/** What stands between a reader and a page. */
export interface ReadWall {
  site: string;
  url: string;
  kind: WallKind;
  why: string;
}

export interface PageSample {
  url: string;
  /** The addresses of its frames. */
  frames?: readonly string[];
  title?: string;
  text?: string;
  /** The length of the whole text, where `text` is only its beginning. */
  text_length?: number;
}

type Finding = Pick<ReadWall, "kind" | "why">;

export function readWallOf(sample: PageSample): ReadWall | undefined {
  const page = recordOf(sample);
  const url = textOf(page.url);
  const finding = inAddress(url) ?? inFrames(textsOf(page.frames)) ?? inText(page);
  return finding && { site: siteLabelOf(url), url, ...finding };
}

function inAddress(address: string): Finding | undefined {
  const url = webAddressOf(address);
  if (!url) return undefined;
  const place = cutText(`${plainHost(url.hostname)}${url.pathname}`, ADDRESS_CHARS);
  return find("captcha", "地址：", CAPTCHA_ADDRESS, place) ?? find("login_wall", "地址：", LOGIN_ADDRESS, place);
}

function inFrames(frames: string[]): Finding | undefined {
  const asks = frames.some((frame) => VERIFICATION_FRAME.test(cutText(frame, ADDRESS_CHARS)));
  return asks ? { kind: "captcha", why: "页面上有验证框" } : undefined;
}

function inText({ title, text, text_length }: Record<string, unknown>): Finding | undefined {
  const length = typeof text_length === "number" ? text_length : textOf(text).length;
  const heading = textOf(title).trim();
  const scope = normalizedTextOf(length <= SHORT_PAGE_CHARS ? `${heading}\n${textOf(text)}` : heading);
  return (
    find("robot_check", "页面上写着：", ROBOT_CHECK_TEXT, scope) ??
    find("login_wall", "页面上写着：", LOGIN_TEXT, scope)
  );
}

function find(kind: WallKind, lead: string, pattern: RegExp, text: string): Finding | undefined {
  const hit = pattern.exec(text)?.[0];
  return hit === undefined ? undefined : { kind, why: `${lead}${hit}` };
}
