/*
 * Checks how a web page is classed: as a captcha, robot check or login wall by its address,
 * frames, title and text, and as a page that draws its content by its address and two counts. The
 * sample tables are keyed by the expected kind, so the tests walk them and compare the key with
 * the result, where an undefined result counts as none. The later tests settle which clue wins
 * when several are present.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canvasPageKind, readWallOf } from "../../src/web/index.ts";

/**
 * Gives no clue by itself, so wherever it is passed the verdict has to come from the frames, title
 * or text.
 */
const url = "https://www.shop.example/a";

/**
 * The none entries put a wall's word where it must not count, such as a subreddit's name, a longer
 * path segment or the query. The last one isn't a URL at all and must give no wall rather than
 * throw.
 */
const ADDRESSES = {
  captcha: [
    "https://www.google.com/sorry/index?continue=x",
    "https://www.amazon.com/errors/validateCaptcha",
    "https://www.facebook.com/checkpoint/828/",
    "https://www.xiaohongshu.com/website-login/captcha?x=1",
  ],
  login_wall: [
    "https://www.reddit.com/login/?dest=x",
    "https://x.com/i/flow/login",
    "https://www.instagram.com/accounts/login/",
    "https://www.linkedin.com/authwall?trk=1",
    "https://accounts.feishu.cn/accounts/page/login",
    "https://shop.example/en-us/account/login",
  ],
  none: [
    "https://www.reddit.com/r/login/",
    "https://www.reddit.com/r/captcha/",
    "https://blog.example/login-page-ideas",
    "https://shop.example/search?q=captcha&next=/login",
    "https://shop.example/sorry",
    "nonsense",
  ],
};

/**
 * Title and text are joined by a line break, so an entry that ends in one has an empty text.
 */
const TITLES_AND_TEXTS = {
  robot_check: [
    "Just a moment…\n",
    "Amazon.com\nEnter the characters you see below",
    "Shop\nVerify you are human by completing the action below.",
    "Search\nOur systems have detected unusual traffic from your computer network.",
    "Reddit\nYou’ve been blocked by network security.",
    "百度安全验证\n",
    "淘宝\n亲，请拖动下方滑块完成验证",
    "请稍候…\n正在验证您是否是真人。",
  ],
  login_wall: [
    "Log in • Instagram\n",
    "Facebook\nYou must log in to continue.",
    "Docs\nSign in to view this document",
    "知乎\n登录后即可查看全文",
    "后台\n登录已过期，请重新登录",
  ],
  none: [
    "Tents\nLog in | Cart (0) | This site is protected by reCAPTCHA",
    "Cart\nHave an account? Log in to check out faster.",
    "Just a moment of calm: our new tea\n",
    "How to prove you are human in your ads\n",
    "Login page ideas\n",
    "帐篷\n登录 | 注册 | 登录后可评论 | 请输入验证码",
    "安全验证码是什么\n",
    "京东\n你好，请登录 免费注册",
  ],
};

test("walls are told from ordinary pages by their addresses", () => {
  for (const [kind, addresses] of Object.entries(ADDRESSES)) {
    for (const address of addresses) assert.equal(readWallOf({ url: address })?.kind ?? "none", kind, address);
  }
});

test("walls are told from ordinary pages by their words", () => {
  for (const [kind, pages] of Object.entries(TITLES_AND_TEXTS)) {
    for (const page of pages) {
      const [title, text] = page.split("\n");
      assert.equal(readWallOf({ url, title, text })?.kind ?? "none", kind, page);
    }
  }
});

test("the address beats a frame, a frame the text, and on a long page only the title counts", () => {
  const frame = "https://www.google.com/recaptcha/api2/anchor?k=1&size=normal";
  const text = "Sign in to continue";
  const login = "https://www.shop.example/login";
  assert.deepEqual(readWallOf({ url: login, frames: [frame], text }), {
    site: "shop.example",
    url: login,
    kind: "login_wall",
    why: "地址：/login",
  });
  assert.equal(readWallOf({ url, frames: [frame], text })?.why, "页面上有验证框");
  // With size=invisible the same frame no longer counts, so the verdict falls through to the text,
  // which the reason quotes.
  assert.equal(readWallOf({ url, frames: [frame.replace("normal", "invisible")], text })?.why, `页面上写着：${text}`);
  // The length is given apart from the text: at 9,000 the sentence that made a wall above is
  // ignored.
  assert.equal(readWallOf({ url, text, text_length: 9_000 }), undefined);
  assert.equal(readWallOf({ url, title: "Robot Check", text_length: 9_000 })?.kind, "robot_check");
});

test("pages that draw their content", () => {
  // A row without a kind expects undefined. A /base/ address is enough alone, while /wiki/ needs
  // both a canvas and little text.
  const cases: [address: string, canvases: number, chars: number, kind?: string][] = [
    ["https://acme.feishu.cn/base/x", 0, 9_000, "canvas_table"],
    ["https://acme.larksuite.com/wiki/x", 1, 80, "canvas_table"],
    ["https://acme.feishu.cn/wiki/x", 1, 9_000],
    ["https://acme.feishu.cn/wiki/x", 0, 80],
    ["https://notfeishu.cn/base/x", 1, 80],
    ["https://docs.google.com/spreadsheets/d/1/edit", 0, 0, "canvas_table"],
    ["https://docs.google.com/spreadsheets/d/e/1/pubhtml", 1, 0],
    ["https://docs.google.com/document/d/1/edit", 1, 80, "canvas_doc"],
    ["https://docs.google.com/document/d/e/1/pub", 1, 80],
    ["https://docs.qq.com/doc/D1", 1, 80, "canvas_doc"],
    ["https://alidocs.dingtalk.com/i/nodes/1", 1, 80, "canvas_table"],
  ];
  for (const [address, canvases, chars, kind] of cases)
    assert.equal(canvasPageKind(address, canvases, chars), kind, address);
});
