import assert from "node:assert/strict";
import { test } from "node:test";
import { format } from "node:util";
import { credentialKey } from "@quorvane-ai/kiv-credentials";
import { Context } from "@quorvane-ai/trellon";
import AuthorizationService, { AuthorizationDeclinedError, type AuthorizationFlow } from "../src/index.ts";

const key = credentialKey("mail", "account");
const methods: AuthorizationFlow["methods"] = [
  { id: "oauth", label: "Sign in" },
  { id: "key", label: "Enter a key" },
];
const dialogue = { notify: () => {}, prompt: async () => "the answer" };

test("each attempt ends in one settlement, with its key free again", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  root.logger = { debug: record, info: record, warn: record, error: record };
  await root.plugin(AuthorizationService);
  const { authorization } = root;
  const settled: string[] = [];
  root.on("authorization/settled", () => {
    throw new Error("broken");
  });
  root.on("authorization/settled", (of, { kind }) => {
    settled.push(`${of} ${kind}`);
    // The key is free, so this fails only for its method.
    return assert.rejects(authorization.authorize(of, { ...dialogue, method: "fax" }), { code: "UNKNOWN_METHOD" });
  });

  const runs: [AuthorizationFlow["run"], string][] = [
    [
      async ({ method, prompt }) =>
        assert.deepEqual([method, await prompt({ kind: "text", message: "" })], ["oauth", "the answer"]),
      "authorized",
    ],
    [() => Promise.reject(new AuthorizationDeclinedError()), "declined"],
    [() => Promise.reject(new Error("no network")), "failed"],
    [async () => authorization.cancel(key), "cancelled"],
  ];
  for (const [run, kind] of runs) {
    const withdraw = authorization.registerFlow({ key, label: "Mail", methods, run });
    assert.equal((await authorization.authorize(key, dialogue)).kind, kind);
    withdraw();
  }
  assert.deepEqual(
    settled,
    runs.map(([, kind]) => `mail/account ${kind}`),
  );
  await new Promise(setImmediate);
  assert.equal(warnings.length, runs.length);
});

test("a flow has its key to itself, and takes its attempt with it when it goes", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(AuthorizationService);
  const { authorization } = root;
  const flow: AuthorizationFlow = { key, label: "Mail", methods, run: () => new Promise(() => {}) };
  const withdraw = authorization.registerFlow(flow);
  const message = 'an authorization flow for "mail/account" is already registered';
  assert.throws(() => authorization.registerFlow(flow), {
    name: "AuthorizationError",
    code: "DUPLICATE_FLOW",
    message,
  });
  const attempt = authorization.authorize(key, dialogue);
  await assert.rejects(authorization.authorize(key, dialogue), { code: "ATTEMPT_RUNNING" });
  withdraw();
  assert.deepEqual(await attempt, { kind: "cancelled" });
  await assert.rejects(authorization.authorize(key, dialogue), { code: "UNKNOWN_FLOW" });
});
