import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createLogRedactor,
  looksLikeSecretValue,
  luhnValid,
  maskSensitive,
  redactOutbound,
  redactUrl,
  scrubInbound,
} from "../src/index.ts";

const CARD = "4111 1111 1111 1111";
const SERVICE_TOKEN = ["sk", "live", "a1b2c3d4e5f6a7b8"].join("_");

test("sensitive values are masked, and numbers of other kinds stay", () => {
  const cases: [text: string, masked: string, rules: string[]][] = [
    [`Pay with ${CARD}, CVV: 123`, "Pay with [redacted:card], CVV: [redacted:cvv]", ["card", "cvv"]],
    [
      `Card ${CARD.replaceAll(" ", "\u00a0")}, CVC code is 123`,
      "Card [redacted:card], CVC code is [redacted:cvv]",
      ["card", "cvv"],
    ],
    [`${CARD} 12/27`, "[redacted:card] 12/27", ["card"]],
    [`卡号${CARD.replaceAll(" ", "")}。`, "卡号[redacted:card]。", ["card"]],
    [`订单号：${CARD}`, `订单号：${CARD}`, []],
    [`Order no. ${CARD}`, `Order no. ${CARD}`, []],
    [`Order 5512, card ${CARD}`, "Order 5512, card [redacted:card]", ["card"]],
    [`Tel. ${CARD}, hotel: ${CARD}`, `Tel. ${CARD}, hotel: [redacted:card]`, ["card"]],
    [`12/2027 ${CARD}`, "12/2027 [redacted:card]", ["card"]],
    ["4111 1111 1111 1112", "4111 1111 1111 1112", []],
    ["Product 4877203423411 costs 0.4111111111111111", "Product 4877203423411 costs 0.4111111111111111", []],
    ["您的验证码是 482913，5 分钟内有效", "您的验证码是 [redacted:otp]，5 分钟内有效", ["otp"]],
    ["password: hunter2! thanks", "password: [redacted:password] thanks", ["password"]],
    ["DB_PASSWORD=hunter2", "DB_PASSWORD=[redacted:password]", ["password"]],
    [`{"password":"a \\" b","pwd":""}`, `{"password":"[redacted:password]","pwd":""}`, ["password"]],
    [`{"has_password":true,"n":1}`, `{"has_password":true,"n":1}`, []],
    ["The password is hunter2", "The password is [redacted:password]", ["password"]],
    ["密码是abc123，谢谢", "密码是[redacted:password]，谢谢", ["password"]],
    ["My password is not working. 密码是什么？", "My password is not working. 密码是什么？", []],
  ];
  for (const [text, masked, rules] of cases) {
    assert.deepEqual(maskSensitive(text), { text: masked, rules });
    assert.deepEqual(maskSensitive(masked), { text: masked, rules: [] });
  }
});

test("a text that was made to be hard is filtered at once", () => {
  const start = performance.now();
  const blanks = " ".repeat(100_000);
  for (const text of [`cvv${blanks}`, `验证码${blanks}`, "eyJ-".repeat(50_000), `sk-${"a".repeat(8_000_000)}`]) {
    for (const filter of [scrubInbound, createLogRedactor(), looksLikeSecretValue]) filter(text);
  }
  assert.ok(performance.now() - start < 5_000);
});

test("only 13 to 19 digits can have a card's checksum", () => {
  const valid = ["4111111111111111", "4222222222222", "0".repeat(19)];
  const invalid = ["4111111111111112", "0".repeat(12), "0".repeat(20), "4111 1111 1111 1111", ""];
  assert.deepEqual(valid.filter(luhnValid), valid);
  assert.deepEqual(invalid.filter(luhnValid), []);
});

test("outside text loses its secrets before a model reads it", () => {
  const scrubbed = scrubInbound(`Use ${SERVICE_TOKEN} and password: x1`);
  assert.deepEqual(scrubbed, {
    text: "Use [redacted:service_token] and password: [redacted:password]",
    rules: ["service_token", "password"],
  });
  const harmless = "bearer responsibilities, https://a.example:8080?from=a@b.example";
  assert.equal(
    scrubInbound(`Bearer ${"a1".repeat(8)} for imap://ann:hunter2@mail, ${harmless}`).text,
    `Bearer [redacted:bearer_token] for imap://ann:[redacted:url_password]@mail, ${harmless}`,
  );
  assert.deepEqual(
    redactOutbound("tool_result", { n: 4111111111111111, [SERVICE_TOKEN]: [{ note: `card ${CARD}` }] }),
    {
      n: 4111111111111111,
      "[redacted:service_token]": [{ note: "card [redacted:card]" }],
    },
  );
});

test("log lines show neither known secrets nor what looks like one", () => {
  const redact = createLogRedactor(["swordfish", "swordfish-and-more", "seven77"]);
  const cases: [line: string, redacted: string][] = [
    ["got swordfish-and-more, swordfish, seven77", "got [redacted:secret], [redacted:secret], seven77"],
    [`{"api_key":"a \\" b","n":1}`, `{"api_key":"[redacted:secret]","n":1}`],
    [`{"body":"{\\"token\\":\\"a b\\"}"}`, `{"body":"{\\"token\\":\\"[redacted:secret]\\"}"}`],
    ["Cookie: theme=dark; session=abc\nHost: a", "Cookie: [redacted:secret]\nHost: a"],
    ["{ authorization: 'ApiKey abc' }", "{ authorization: '[redacted:secret]' }"],
    ["PLENVARO_SECRETS_KEY=abc", "PLENVARO_SECRETS_KEY=[redacted:secret]"],
    ["token=abc&page=2", "token=[redacted:secret]&page=2"],
    ["postgres://app:pa@ss@db:5432/x failed", "postgres://app:[redacted:secret]@db:5432/x failed"],
    ["-----BEGIN PRIVATE KEY-----\nabc\n-----END PRIVATE KEY----- done", "[redacted:secret] done"],
    ["the secretary sent 3 tokens", "the secretary sent 3 tokens"],
  ];
  for (const [line, redacted] of cases) assert.equal(redact(line), redacted);
  assert.doesNotMatch(redact("authorization: Bearer abcdefgh12345"), /abcdefgh/);
});

test("addresses lose the values of their secret parameters", () => {
  const cases: [url: string, redacted: string][] = [
    [
      "https://a.example/x?Access_Token=1&q=b%20c&access_token=2",
      "https://a.example/x?Access_Token=[redacted:url_token]&q=b+c&access_token=[redacted:url_token]",
    ],
    ["https://a.example/x?token=1&token=2", "https://a.example/x?token=[redacted:url_token]"],
    ["HTTPS://a.example?q=b%20c", "HTTPS://a.example?q=b%20c"],
    ["/x?token=1", "/x?token=1"],
  ];
  for (const [url, redacted] of cases) assert.equal(redactUrl(url), redacted);
});

test("credentials are known by their looks", () => {
  const secrets = [
    "0123456789abcdef".repeat(2),
    SERVICE_TOKEN,
    "token: x",
    "API-Key=x",
    "密码为 x",
    `AKIA${"Z9".repeat(8)}`,
  ];
  const harmless = ["a".repeat(40), "1".repeat(40), "task-management-board", "the token of my love", "密码"];
  assert.deepEqual(secrets.filter(looksLikeSecretValue), secrets);
  assert.deepEqual(harmless.filter(looksLikeSecretValue), []);
});
