/*
 * Follows accounts and workspace tokens from issue to expiry on a clock that the test sets. The
 * steps build on each other: the first token must outlive the refusals and the second link's
 * revocation, to run out by time alone at the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { CloudAccountsStandIn } from "../../src/cloud/accounts/accounts.ts";

test("a workspace token works for its link's time, and is stored only as a digest", () => {
  let now = "2026-03-02T00:00:00.000Z";
  const accounts = new CloudAccountsStandIn(() => now);
  const mei = accounts.ensureAccount("Mei@a.example ");
  assert.deepEqual(mei, { account_id: "acc_1", org_id: "org_1" });
  // Case and outer spaces don't make a new account.
  assert.deepEqual(accounts.ensureAccount("mei@A.example"), mei);
  const terms = { workspace_id: "w", cloud_org_id: mei.org_id, created_by: mei.account_id };
  const { link, token } = accounts.issue({ ...terms, scopes: ["data"] });
  assert.equal(link.id, "lnk_2");
  assert.deepEqual(accounts.verify(token)?.scopes, ["data"]);
  for (const unknown of [undefined, "x", `${token}x`]) assert.equal(accounts.verify(unknown), undefined);
  assert.throws(() => accounts.issue({ ...terms, cloud_org_id: "org_9" }), /^Error: workspace_already_linked:w$/);
  // The same organisation may link its workspace again, unlike "org_9" above.
  const second = accounts.issue(terms);
  accounts.revoke(second.link.id);
  assert.equal(accounts.verify(second.token), undefined);
  // A revoked link keeps its digest, hence two.
  assert.deepEqual([accounts.linkHashes().length, JSON.stringify(accounts).includes(token)], [2, false]);
  // At exactly 365 days the token has already run out.
  now = new Date(Date.parse(now) + 365 * DAY_MS).toISOString();
  assert.deepEqual([accounts.verify(token), accounts.linkView(link).active], [undefined, false]);
});
