/*
 * Covers the account side of the cloud contract: how capabilities are priced, offsets read, data
 * spending capped, passwords scored and a hosted server configured. The hosted test is a round
 * trip, since `parseHostedEnv` must be able to read back the variables that `buildHostedEnv`
 * writes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as cloud from "@plenvaro/contracts/cloud";

test("capabilities fall into price blocks and usage buckets", () => {
  // Block and bucket are decided apart: `standby.month` is priced as data but counted as other.
  // The prefix includes its dot, so `aisle.lookup` isn't taken for `ai`.
  for (const [capability, block, bucket] of [
    ["ai.chat", "ai", "ai"],
    ["task.run", "data", "task"],
    ["plenvaro.service.once", "plenvaro_service", "other"],
    ["kol.service.monthly", "service", "other"],
    ["kol.service.once", "service", "data"],
    ["content.official.seo", "service", "other"],
    ["standby.month", "data", "other"],
    ["aisle.lookup", "data", "data"],
  ] as const) {
    assert.deepEqual([cloud.pricingBlockOf({ capability }), cloud.allocationBucketOf(capability)], [block, bucket]);
  }
  assert.deepEqual(
    ["kol_service", "data"].map((block) => cloud.pricingBlockOf({ capability: "ai.chat", block })),
    ["service", "data"],
  );
  assert.ok(cloud.isPricingCatalog({ pricing: { entries: [], as_of: "" }, topup_tiers: { tiers: [] } }));
  assert.ok(!cloud.isPricingCatalog({ pricing: { entries: [], as_of: "" }, topup_tiers: [] }));
});

test("an offset gives only zones that exist", () => {
  // Etc zones have their sign reversed, so UTC+8 is `Etc/GMT-8`. They cover whole hours from 14
  // ahead to 12 behind, which is why +14 passes and -13 doesn't, and why +0530 needs a named zone.
  const zones = {
    "utc+8": "Etc/GMT-8",
    "GMT -05:00": "Etc/GMT+5",
    "+0530": "Asia/Kolkata",
    "-0": "UTC",
    "+14": "Etc/GMT-14",
    " Asia/Shanghai": "Asia/Shanghai",
  };
  for (const [raw, zone] of Object.entries(zones)) assert.equal(cloud.allocationTimezoneOf(raw), zone);
  for (const raw of ["+5:15", "+15", "-13", "-14", "+8:60", "utc", ""])
    assert.equal(cloud.allocationTimezoneOf(raw), undefined, raw);
});

test("data caps are rounded and bounded, and their refusals name the amounts", () => {
  // 12.34 rounds to 12.3 and -5 rises to 1. A string or Infinity isn't clamped but gives the
  // default.
  assert.deepEqual(cloud.clampDataCreditCaps({ per_action_credits: 12.34, per_day_credits: -5, more: 1 }), {
    per_action_credits: 12.3,
    per_day_credits: 1,
  });
  assert.deepEqual(
    cloud.clampDataCreditCaps({ per_action_credits: "12", per_day_credits: Infinity }),
    cloud.DEFAULT_DATA_CREDIT_CAPS,
  );
  assert.match(cloud.dataActionCapText(20.456, 20), /^这一步约 20.46 积分，要超过单次上限 20 积分，/);
  assert.match(
    cloud.dataDayCapText(0.1 + 0.2, 5, 4),
    /用了 0.3 积分，这一步约 5 积分，要超过单日上限 4 积分，.*明天再来。$/,
  );
  // A tiny cost keeps its digits so that it doesn't read as 0; a cost of 0 leaves the amount out.
  assert.match(cloud.dataInsufficientText(0.002), /^积分不够了（这一步约 0.002 积分），/);
  assert.match(cloud.dataInsufficientText(0), /^积分不够了，这一步没做/);
});

test("password strength", () => {
  assert.deepEqual(
    ["aB3$aB3", "abcdefgh", "abcdefG1", "abcdefghijkl", "aB3$aB3$aB3$"].map(cloud.passwordStrength),
    [0, 1, 3, 2, 4],
  );
});

test("a hosted server reads the block that the cloud builds, or says what it lacks", () => {
  const tenant = { workspace_id: "ws1", cloud_token: "token", relay_pairing: "pairing" };
  const spec = { tenants: [tenant], cloud_base_url: "https://cloud.example//", key: "key" };
  const env = cloud.buildHostedEnv(spec);
  const addresses = { cloud_base_url: "https://cloud.example", relay_endpoint: "https://cloud.example/relay/ws1" };
  assert.deepEqual(cloud.parseHostedEnv(env), { ok: true, config: { ...tenant, ...addresses } });
  assert.deepEqual(
    [env.PLENVARO_DATA_KEY, env.PLENVARO_SECRETS_KEY, env.PLENVARO_BIND_HOST],
    ["key", "key", "0.0.0.0"],
  );

  const { flag, cloudToken } = cloud.HOSTED_ENV;
  // The flag must be exactly `1`. With a space before it the result is undefined, meaning not
  // hosted, which differs from a hosted server that lacks values.
  assert.equal(cloud.parseHostedEnv({ ...env, [flag]: " 1" }), undefined);
  const missing = ["workspace_id", "cloud_base_url", "cloud_token", "relay_pairing"];
  assert.deepEqual(cloud.parseHostedEnv({ [flag]: "1", [cloudToken]: " " }), { ok: false, missing });
  assert.throws(() => cloud.buildHostedEnv({ ...spec, tenants: [] }), /收到 0 个/);
  assert.throws(() => cloud.buildHostedEnv({ ...spec, tenants: [tenant, tenant] }), /只托管 1 个工作区（收到 2 个）/);
});
