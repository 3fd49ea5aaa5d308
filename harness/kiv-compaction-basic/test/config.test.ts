/*
 * Checks two steps of the configuration: refusing contradictory settings with the exact place of
 * the fault, and merging one model's policy over the shared settings. Both work on plain objects,
 * so no agent or session is needed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveTargetPolicy, validateConfig } from "../src/config.ts";

const target = { provider: "a", model: "m" };

test("a configuration that contradicts itself is refused, with the place of the fault", () => {
  const cases: [object, string][] = [
    [{ thresholdRatio: 80 }, ".thresholdRatio must be a number in (0, 1]"],
    [{ maxTokens: 0 }, ".maxTokens must be a positive integer"],
    [{ summarizationProvider: 1 }, ".summarizationProvider must be a string"],
    [
      { summarizationProvider: "a" },
      ": summarizationProvider and summarizationModel must be set together as an empty or non-empty pair",
    ],
    [{ modelPolicies: {} }, ": modelPolicies must be an array"],
    [{ modelPolicies: [{ model: "m" }] }, ": modelPolicies[0] must name a provider and a model"],
    [{ modelPolicies: [target, target] }, ": duplicate model policy for a/m"],
    [
      { modelPolicies: [{ ...target, retainRatio: 0.1, retainTokens: 5 }] },
      ": modelPolicies[0]: retainRatio and retainTokens are mutually exclusive",
    ],
  ];
  for (const [config, fault] of cases) {
    assert.throws(() => validateConfig(config), { message: `BasicCompactionConfig${fault}` });
  }
});

test("a model's policy overrides what it names, for exactly that model", () => {
  const shared = { retainTokens: 500, summarizationProvider: "b", summarizationModel: "small", headroomTokens: 9 };
  // The empty pair is a real value, not a gap: it must displace "b" and "small" instead of letting
  // them through.
  const own = { retainRatio: 0.3, summarizationProvider: "", summarizationModel: "" };
  const config = { ...shared, modelPolicies: [{ ...target, ...own }] };
  const policy = resolveTargetPolicy(config, target);
  assert.partialDeepStrictEqual(policy, { ...own, headroomTokens: 9 });
  // A ratio excludes a token count, so the policy's 0.3 has to remove the inherited 500. The
  // partial comparison above ignores extra keys and would not notice it.
  assert.ok(!("retainTokens" in policy));
  // Same model name under another provider: a policy applies only if both match.
  assert.partialDeepStrictEqual(resolveTargetPolicy(config, { provider: "b", model: "m" }), shared);
});
