/*
 * Follows failed attempts at an outward action from the record of the failure to the warning in
 * the matter's next run, and on to the success that ends it. A fake model answers from a queue, so
 * the order in which diagnosis and run ask it decides who gets which answer. A second test covers
 * the evidence alone, from a JSON file on disk to one compact line.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { actionRetry } from "../../src/cards/action-retry/feature.ts";
import {
  evidenceOfAttempt,
  formatFailureEvidenceCompact,
  readRindleEvidenceDisk,
} from "../../src/cards/action-retry/index.ts";
import { addModelSource, scratchDirectory, startTestServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { sentText } from "../assistant/chat-kit.ts";

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);

test("an action that keeps failing is diagnosed, and the matter's next run is warned until it succeeds", async (t) => {
  const server = await startTestServer(t);
  const { person_id, workspace_id, assignment_id } = server.owner;
  const brand = () => server.inside.brands.forWorkspace(workspace_id);
  const plan = {
    suggested_action_zh: "先选标签",
    tag: "help",
    guided_steps: Array.from({ length: 7 }, () => ({ step: "看" })),
  };
  // The first answer is for the diagnosis, the second for the run. Both failures together use up
  // only one, or the run would get no answer of its own.
  const model = await addModelSource(t, server.owner, { answers: [{ text: JSON.stringify(plan) }, { text: "好。" }] });
  const matter = (await brand().use(work)).work.createMatter({
    kind: "project",
    title: "发帖",
    participants: [person_id],
  });
  const attempt = { matter_id: matter.id, tool_name: "post", args: { url: " ", subreddit: "lamps" } };
  const actor = { person_id, workspace_id, assignment_id, role_id: "common.owner" };
  const fail_shot_path = join(scratchDirectory(t), "shot.png");
  // The name says png but the content doesn't, so the picture must not go to the model.
  writeFileSync(fail_shot_path, "a private key, and no image");
  const target_metadata = { tag_required: true, available_tags: ["Question", "Help"] };
  const evidence = { failure_code: "flair-required", target_metadata, fail_shot_path };

  const tracker = await brand().use(actionRetry);
  // The first attempt had clicked and the second hadn't. The warning about sending twice is still
  // expected below, so the later attempt must not wipe out the earlier click.
  await tracker.recordFailure({ ...attempt, actor, evidence: { ...evidence, clicked: true } });
  const second = await tracker.recordFailure({ ...attempt, actor, evidence: { ...evidence, clicked: false } });
  // The model said "help" and gave seven steps. The plan takes the spelling from available_tags
  // and is cut to six.
  assert.deepEqual([second.plan?.tag, second.plan?.guided_steps?.length], ["Help", 6]);
  assert.doesNotMatch(sentText(model.requests[0]), /base64/);

  // The failures have to be stored, since the run after the restart still speaks of the second in
  // a row.
  await server.restart();
  await (await brand().use(work)).work.run(matter.id, { person_id, assignment_id, brief: "看一下" });
  assert.match(
    sentText(await model.received(2)),
    /连续第 2 次同一目标：post \/ post:lamps.*高危防重发.*推荐下一步：先选标签/s,
  );
  const reopened = await brand().use(actionRetry);
  writeFileSync(fail_shot_path, PNG);
  // The run must have taken its answer before another is queued, or it could get the plan meant
  // for the third diagnosis.
  await server.waitForEvent("run.completed");
  model.answers.push({ text: JSON.stringify(plan) });
  await reopened.recordFailure({ ...attempt, actor, evidence: { ...evidence, clicked: false } });
  // The same path now holds an image, and this time it goes along with the request.
  assert.match(JSON.stringify(model.requests[2]?.body), /image\/png/);
  reopened.recordSuccess(attempt);
  assert.equal(reopened.getActiveRetryForScope(matter.id), undefined);
});

test("the browser's evidence becomes one line", (t) => {
  const path = join(scratchDirectory(t), "attempt.json");
  // Nothing has been written yet: a missing file gives undefined and doesn't throw.
  assert.equal(readRindleEvidenceDisk(path), undefined);
  const steps = [
    { flair_required: true },
    ...Array.from({ length: 17 }, () => ({ ok: true })),
    { name: "wait", ms: 5, waited_ms: 0 },
    { ok: false, invalid_fields: true },
  ];
  writeFileSync(path, JSON.stringify({ platform: "Forum", mode: "post", state: "failed", steps }));
  // Of the 20 steps the line shows the last five, numbered 8 to 12, which fits a list cut to its
  // last twelve. The tag requirement stood in the first step and is reported all the same. A
  // missing duration reads 0ms, a wait of 0 is still shown, and ok only appears when it is false.
  assert.deepEqual(
    formatFailureEvidenceCompact({ ...evidenceOfAttempt(readRindleEvidenceDisk(path) ?? {}), attempt: 1 }).split(" | "),
    [
      "signature=forum:post:global:flair-required",
      "category=form-precondition",
      "attempt=1",
      "clicked=false",
      "failure_code=flair-required",
      "tag_required=true",
      "steps=step-8(0ms) -> step-9(0ms) -> step-10(0ms) -> wait(5ms:waited=0ms) -> step-12(0ms:ok=false; invalid_fields=true)",
    ],
  );
});
