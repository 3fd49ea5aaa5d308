import type { ReadReason, ReadStep } from "./read-reasons.ts";
import { RINDLE_LADDER_TOOL, type RunToolSurface } from "./tool-surface.ts";

const SUBJECT_WORDS = {
  page: "这个网页",
  reddit: "这些 Reddit 内容",
  table: "这张表",
  document: "这份文档",
  video: "这个视频",
  social: "这些社媒内容",
} as const;

export type ReadSubject = keyof typeof SUBJECT_WORDS;

export interface ReadNextInput {
  subject: ReadSubject;
  step: ReadStep;
  reason: ReadReason;
  browser_tried?: boolean;
  /** The page stays open in the scripted browser. */
  held?: boolean;
  /** The person has been asked already. */
  told?: boolean;
  /** Where the person should log in: "rindle 浏览器". */
  login_in?: string;
  /** The brand has switched off text conversion by an outside reading service. */
  third_party_off?: boolean;
}

/** What the scripted browser does about a reason. With these it helps even where a browser has read the page once. */
const RINDLE_MOVES: Partial<Record<ReadReason, string>> = {
  canvas_table: "全选单元格后复制出来",
  canvas_doc: "全选正文后复制出来",
  loading: "等它加载完再读",
  no_text: "等内容出来再读",
  too_short: "点开折叠的内容再读",
  some_parts: "点开、翻页，把缺的部分补上",
};

const REMEDIES: Partial<Record<ReadReason, string>> = {
  no_access: "请用户开通权限，或者换一个有权限的账号",
  not_found_page: "请用户核对链接",
  rate_limited: "过一阵才能再读",
  network_block: "请用户检查网络或代理",
};

/** The agent's next move after a read, with the tools that its run really has. */
export function readNext(input: ReadNextInput, surface: RunToolSurface): string | undefined {
  if (input.step === "done") return undefined;
  if (input.step === "wait_for_human") return waitingSentence(input);
  if (input.step === "stop") return stoppingSentence(input);
  const rungs = rungsOf(input, surface);
  if (rungs.length === 0) return humanNext(input);
  return `${rungs.join("；它也读不全，就")}。直接做，不用先问用户；读到哪些、哪些还没读到照实说，都不行再告诉用户缺什么。`;
}

/** Hands the gap to the person, when the run has nothing left to try. */
export function humanNext({ subject, reason, browser_tried, third_party_off }: ReadNextInput): string {
  const word = SUBJECT_WORDS[subject];
  const head = `照实告诉用户${word}没读全 / 没读到、缺的是什么（见 read.says），不要编内容`;
  if (subject === "reddit") return `${head}；missing 里写了怎么补，照它说。`;
  if (subject === "page" && !browser_tried) {
    const otherwise = third_party_off ? "，或者在连接页「取数路线」打开第三方转文字（网址会经过 Jina）" : "";
    return `${head}；要补上：请用户装好 rindle 浏览器（或浏览器插件）再读${otherwise}。`;
  }
  if (reason === "canvas_table" || reason === "canvas_doc") {
    return `${head}；这次手里没有能在页面上点开、翻页的工具：请用户把要的内容导出或复制给你。`;
  }
  return `${head}；用户愿意的话可以自己打开${word}，把要的内容复制给你。`;
}

function rungsOf({ subject, reason, browser_tried }: ReadNextInput, surface: RunToolSurface): string[] {
  const word = SUBJECT_WORDS[subject];
  const rungs: string[] = [];
  if (subject === "page" && reason === "canvas_table" && surface.has("bind_task_table")) {
    rungs.push("这是在线表格：要按表做事（逐行处理、按排期发帖）用 `bind_task_table`（每行全文、附件都读）");
  }
  const move = RINDLE_MOVES[reason] ?? (!browser_tried && reason !== "unavailable" ? "在页面上读" : undefined);
  if (surface.rindle && move) rungs.push(`用 \`${RINDLE_LADDER_TOOL}\` 打开${word}，${move}`);
  else if (surface.browser) rungs.push(`用浏览器工具打开${word}看（能开这个站的话）`);
  return rungs;
}

function waitingSentence({ subject, reason, held, told, login_in }: ReadNextInput): string {
  const place = login_in ?? (held ? "rindle 浏览器" : "浏览器");
  const deed = reason === "login_wall" || reason === "login_page" ? "登录" : "完成页面上要人做的那一步";
  const page = held ? "页面还开着，" : "";
  const ask = told ? `已经请用户在${place}里${deed}了，不用再说一遍` : `请用户在${place}里${deed}`;
  return `${page}${ask}；等用户弄好再读${SUBJECT_WORDS[subject]}。不要自己过验证、填账号密码，也不要换工具绕过去。`;
}

function stoppingSentence({ subject, reason }: ReadNextInput): string {
  const remedy = REMEDIES[reason];
  return `不要重试，也不要换工具绕：照实告诉用户${SUBJECT_WORDS[subject]}为什么没读到（见 read.says），不要编内容${remedy ? `；${remedy}` : ""}。`;
}
