import assert from "node:assert/strict";
import { test } from "node:test";
import {
  extractForwardingConfirmation,
  parseRawDoorbellMime,
  socialNoticeOf,
  verifyDoorbellSource,
} from "../../src/notifications/index.ts";

const mail = (...lines: string[]) => parseRawDoorbellMime(lines.join("\r\n"));
const results = (clauses: string) => `Authentication-Results: mx.test; ${clauses}`;

test("the reader decodes nested parts, charsets and encoded words, and skips the rest", () => {
  const parsed = mail(
    'From: "<no-reply@instagram.com>" <Ann@X.com>',
    "Subject: =?gbk?B?1tA=?=\r\n =?utf-8?q?a_b?= =?nope?q?c?=",
    "constructor: x",
    'Content-Type: multipart/mixed; boundary="A"\r\n\r\npreamble\r\n--A',
    "Content-Type: multipart/alternative; boundary=B\r\n\r\n--B",
    "Content-Transfer-Encoding: quoted-printable\r\n\r\n1=3D=\r\n1 =x 文=E4=B8=AD\r\n--B",
    "Content-Type: text/html; charset=gbk\r\nContent-Transfer-Encoding: BASE64\r\n\r\n1tA=\r\n--B--\r\n--A",
    "Content-Type: image/png\r\n\r\npixels\r\n--A\r\n\r\nbare\r\n--A--\r\n\r\nepilogue",
  );
  assert.partialDeepStrictEqual(parsed, {
    from_email: "ann@x.com",
    subject: "中a b=?nope?q?c?=",
    text: "1=1 =x 文中\nbare",
    html: "中",
  });
  assert.equal(parseRawDoorbellMime(Buffer.from("A: b\n\n\xff23456", "latin1"), 9).text, "\uFFFD23");
});

test("only the receiving server's word verifies a notice", () => {
  const signature = "DKIM-Signature: d=mail.instagram.com; h=From:Subject";
  const forwarded = (sealer: string) => [
    signature,
    `ARC-Seal: i=1; cv=none; d=${sealer}`,
    "ARC-Authentication-Results: i=1; mx; dkim=pass header.d=instagram.com",
  ];
  for (const [verified, headers] of [
    [true, [results("dkim=fail header.d=other.com; dkim=pass (2048-bit; good) header.i=@mail.instagram.com")]],
    [true, [results("arc=pass"), ...forwarded("google.com")]],
    [false, [results("arc=pass"), ...forwarded("evil.com")]],
    [false, forwarded("google.com")],
    [false, [signature]],
    [false, [results("dkim=pass header.d=instagram.com; dkim=fail header.d=instagram.com")]],
    [false, [results("spf=pass"), results("dkim=pass header.d=instagram.com")]],
    [false, [results("dkim=pass header.d=instagram.com.evil.com")]],
    [false, [results('spf=pass smtp.mailfrom="a; dkim=pass header.d=instagram.com "@evil.com')]],
    [false, [results("spf=pass (a; dkim=pass header.d=instagram.com )")]],
  ] as const) {
    assert.equal(verifyDoorbellSource(mail(...headers, "From: no-reply@mail.instagram.com")), verified, headers.join());
  }
});

test("a notice names its platform and its post", () => {
  const group = encodeURIComponent("https://www.facebook.com/groups/1/permalink/22/?comment_id=33");
  for (const [domain, subject, link, expected] of [
    ["facebookmail.com", "Ann commented", `https://l.test/?u=${group}`, "facebook_group comment 22 33"],
    ["mail.instagram.com", "Ann 回复了你", "https://www.threads.net/@shop/post/Ab-c", "threads reply Ab-c"],
    ["redditmail.com", "u/ann replied", "https://www.reddit.com/r/x/comments/1ab/comment/k9/", "reddit reply 1ab k9"],
    ["redditmail.com", "Your login code", "", undefined],
    ["notreddit.com", "u/ann replied", "", undefined],
  ]) {
    const notice = socialNoticeOf(mail(`From: a@${domain}`, `Subject: ${subject}`, "", `${link}`));
    assert.equal(
      notice && [notice.platform, notice.kind, notice.post_ref, notice.comment_ref].join(" ").trim(),
      expected,
    );
  }
});

test("a forwarding code is taken only from the provider's signed confirmation", () => {
  for (const [dkim, subject, body, code] of [
    ["pass", "(#111222333) Forwarding Confirmation", "Confirmation code: 123456789", "123456789"],
    ["pass", "自动转发", "<style>p{color:#333333}</style> https://x.test/7777777 <b>654321</b>", "654321"],
    ["pass", "Forwarding", "Confirmation code: 1234567890", undefined],
    ["pass", "Sign in", "Verification code: 123456", undefined],
    ["fail", "Forwarding", "Confirmation code: 123456", undefined],
  ]) {
    const received = mail(
      results(`dkim=${dkim} header.d=google.com`),
      "From: forwarding-noreply@google.com",
      `Subject: ${subject}`,
      "",
      `${body}`,
    );
    assert.deepEqual(extractForwardingConfirmation(received), code && { provider: "gmail", code });
  }
});
