/*
 * Tries functions for web pages, social links and task texts on awkward outside text. Where a
 * function expects an address or a record, the check builds one around the text, so that the input
 * has the expected shape.
 */
import * as social from "@plenvaro/contracts/social";
import { splitTaskText } from "@plenvaro/contracts/team";
import * as web from "@plenvaro/contracts/web";
import { hostileTextMeasures, type Trap } from "../hostile-text.ts";

const VIDEO = "https://youtu.be/aB3_dE6-hI9";

const CHECKS: Record<string, (outside: string) => unknown> = {
  // The same text serves as address, frame and title.
  readWallOf: (outside) => web.readWallOf({ url: outside, frames: [outside], title: outside }),
  // The fixed start makes the text the tail of a document address.
  canvasPageKind: (outside) => web.canvasPageKind(`https://docs.google.com/document/${outside}`, 1, 0),
  isShopPageUrl: (outside) => web.isShopPageUrl(`https://a.com/${outside}`),
  attemptsAllFailed: (reason) => web.attemptsAllFailed({ ok: false, attempts: [{ outcome: "failed", reason }] }),
  rindleWriteGone: (why) => social.rindleWriteGone({ state: "failed", why }),
  redditPostUrlOf: (outside) => social.redditPostUrlOf(`/r/a/comments/b/${outside}`),
  // The link is added after the text, so there is one to take out, and it stands at the far end.
  withoutLink: (outside) => social.withoutLink(`${outside} ${VIDEO}`, VIDEO),
  withLink: (outside) => social.withLink(outside, VIDEO),
  normalizeDoorbellDomains: (outside) => social.normalizeDoorbellDomains([outside]),
  splitTaskText,
};

/**
 * Slashes, brackets and full stops are here because they can end or continue an address.
 */
const TRAPS: Trap[] = [
  ["a", " "],
  ["a", "\n"],
  ["a", "1"],
  ["a", "。"],
  ["", "["],
  ["", "[a](https://a"],
  ["https://a.com/", "/"],
  ["https://a.com/", ".)"],
  ["https://a.com", "/en"],
  ["", "/recaptcha/api2/anchor?size=invisible"],
  ["", "verify that you "],
  ["", "检测到您的"],
];

export const measures = hostileTextMeasures(CHECKS, TRAPS);
