import { hostAllowed, webAddressOf } from "./hosts.ts";

/** With less text than this beside a canvas, what was read is the menus and not the content. */
export const CANVAS_PAGE_CHARS = 1_500;

export type CanvasPageKind = "canvas_table" | "canvas_doc";

interface CanvasPages {
  hosts: readonly string[];
  path: RegExp;
  /** The views that are published as plain pages. */
  except?: RegExp;
  /** Some pages under this path draw and some don't: only their lack of words tells. */
  whenFewWords?: true;
  kind: CanvasPageKind;
}

const FEISHU = ["*.feishu.cn", "*.larksuite.com", "*.larkoffice.com"];
const GOOGLE = ["docs.google.com"];
const TENCENT = ["docs.qq.com"];

const CANVAS_PAGES: readonly CanvasPages[] = [
  { hosts: FEISHU, path: /^\/(?:base|sheets)\//, kind: "canvas_table" },
  { hosts: FEISHU, path: /^\/wiki\//, whenFewWords: true, kind: "canvas_table" },
  {
    hosts: GOOGLE,
    path: /^\/spreadsheets\//,
    except: /\/(?:pubhtml|htmlview|export|gviz)(?:\/|$)/,
    kind: "canvas_table",
  },
  { hosts: GOOGLE, path: /^\/document\//, except: /\/pub(?:\/|$)/, whenFewWords: true, kind: "canvas_doc" },
  { hosts: TENCENT, path: /^\/sheet\//, kind: "canvas_table" },
  { hosts: TENCENT, path: /^\/doc\//, whenFewWords: true, kind: "canvas_doc" },
  { hosts: ["*.alidocs.dingtalk.com", "*.docs.dingtalk.com"], path: /^\//, whenFewWords: true, kind: "canvas_table" },
];

/** Whether a page draws its content, so that its text doesn't hold it. `canvases` and `chars` are what a read counted. */
export function canvasPageKind(address: string, canvases: number, chars: number): CanvasPageKind | undefined {
  const url = webAddressOf(address);
  if (!url) return undefined;
  const hasFewWords = Number.isFinite(canvases) && Number.isFinite(chars) && canvases > 0 && chars < CANVAS_PAGE_CHARS;
  return CANVAS_PAGES.find(
    ({ hosts, path, except, whenFewWords }) =>
      hostAllowed(url.hostname, hosts) &&
      path.test(url.pathname) &&
      !except?.test(url.pathname) &&
      (hasFewWords || !whenFewWords),
  )?.kind;
}
