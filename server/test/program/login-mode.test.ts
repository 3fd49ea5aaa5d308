/*
 * Checks which bind address and login setting make a server local or shared, and how the owner's
 * setup code is spent and replaced. The second test reads each code back out of the logged lines,
 * so the order of its calls and the number of lines logged both matter.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { bindHost, loginModeOf } from "../../src/program/login-mode.ts";
import { createOwnerSetupCode } from "../../src/program/owner-setup-code.ts";

test("only a server that nobody else can reach is local", () => {
  const cases = [
    [undefined, undefined, "local"],
    [" ::1 ", "auto", "local"],
    ["127.0.0.1", " SHARED", "shared"],
    ["0.0.0.0", "", "shared"],
    ["::", "Auto", "shared"],
  ];
  for (const [PLENVARO_BIND_HOST, PLENVARO_LOGIN_MODE, mode] of cases) {
    const env = { PLENVARO_BIND_HOST, PLENVARO_LOGIN_MODE };
    assert.equal(loginModeOf(env, bindHost(env)), mode);
  }
});

test("a setup code is good once, and not after five wrong tries in a row", async () => {
  const lines: string[] = [];
  const setup = createOwnerSetupCode({ ownerEmail: () => "mia@example.com", log: (line) => lines.push(line) });
  const current = (): string => /主人设置码：([\w-]+)/.exec(lines.at(-1) ?? "")?.[1] ?? "";
  const guess = async (times: number): Promise<void> => {
    for (let count = 0; count < times; count += 1) assert.equal(await setup.redeem(""), undefined);
  };

  // Tries made before a code is announced do not count against it; otherwise the four below would
  // replace it and log a second line.
  await guess(9);
  setup.announce();
  setup.announce();
  await guess(4);
  assert.equal(lines.length, 1);

  const typed = current().toLowerCase().replaceAll("-", " ");
  assert.deepEqual(await Promise.all([setup.redeem(typed), setup.redeem(typed)]), ["mia@example.com", undefined]);
  assert.match(lines[1] ?? "", /上一个设置码已用掉/);

  const guessedAt = current();
  // The losing half of the pair above was already one wrong try, so four more make five and bring
  // the third line.
  await guess(4);
  assert.match(lines[2] ?? "", /连错 5 次，旧码已作废/);
  assert.equal(await setup.redeem(guessedAt), undefined);
  assert.equal(await setup.redeem(current()), "mia@example.com");
});
