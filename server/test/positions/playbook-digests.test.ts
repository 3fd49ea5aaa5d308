/*
 * Feeds the same two articles to a brand's playbook digest again and again, and counts what gets
 * queued as the owner takes on positions.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { playbooks } from "../../src/positions/playbooks/feature.ts";
import { givePosition, startTestServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";

const ARTICLES = [
  { title: "退货季怎么排班", url: "https://example.com/returns", positions: ["customer-care"] },
  { title: "广告政策今天改了", url: "https://example.com/ads", positions: ["ads"], tags: ["urgent"] },
];

test("a playbook waits once for each held position that it concerns", async (t) => {
  const server = await startTestServer(t);
  // Looks the feature up on each call, so that calls after the restart don't go to an instance
  // from before it.
  const digests = () => brandOf(server).use(playbooks);
  const digest = async () => (await digests()).digest(ARTICLES);
  const pending = async () => (await digests()).pendingPlaybooks();
  await givePosition(server, server.owner, "customer-care");
  // Two digests at once queue one playbook between them. Either may win, hence the sort; the ads
  // article adds nothing while nobody holds ads.
  assert.deepEqual(
    (await Promise.all([digest(), digest()])).toSorted((a, b) => a - b),
    [0, 1],
  );

  await givePosition(server, server.owner, "ads");
  assert.equal(await digest(), 1);
  const [urgent, queued] = await pending();
  assert.partialDeepStrictEqual(urgent, { target_scope_id: "ads", status: "urgent", matched_hints: ["position:ads"] });

  // The consumed playbook must not return when its article is digested again, while the queued one
  // survives the restart.
  (await digests()).consumePlaybook(urgent?.id ?? "");
  await server.restart();
  assert.deepEqual([await digest(), await pending()], [0, [queued]]);
});
