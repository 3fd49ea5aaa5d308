/*
 * Ends a server in its own process at one of three moments after a setting is approved, and checks
 * that the matter goes on exactly once. One test is made for each moment, and all of them take the
 * same path: ask for the setting, die while it is being decided, start again and finish.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { addModelSource, dataOf, startChildServer } from "../../src/testing/index.ts";
import { calling, openMatter, settled } from "../runs/run-kit.ts";

const STEPS = { stored: "workspace.postal_address_set", decided: "approval.decided", resumed: "run.started" };

for (const [step, type] of Object.entries(STEPS)) {
  test(`a server that dies once a setting is ${step} resumes its matter once`, async (t) => {
    const server = await startChildServer(t, { features: [import.meta.resolve("./dying.ts")] });
    const { owner } = server;
    const answers = [calling("request_setup", { setting: "company_address", why: "页脚要写" }), { text: "在等。" }];
    await addModelSource(t, owner, { answers, otherwise: { text: "写好了。" } });
    const { id } = await openMatter(owner, "写营销信");
    const card_id = (await settled(owner, id)).at(-1)?.approval_item_id;
    // The event to die at is set only now. The first run has already started, so "run.started" can
    // only mean the resumed one.
    await server.restart({ DIE_AT: type });
    const { decision_token, payload } = await dataOf(owner.get<CardView>(`/v1/approvals/${card_id}`));
    const edited_payload = { ...(payload as JsonObject), values: { postal_address: "杭州市文一西路 969 号" } };
    const decision = { action: "approve_edited", decision_token, edited_payload };
    // The request itself has to fail, since the server is gone before it can answer.
    await assert.rejects(owner.post(`/v1/approvals/${card_id}/decide`, decision));

    await server.restart({ DIE_AT: "" });
    await server.advance(10 * MINUTE_MS);
    // The second advance gives a matter that is resumed twice time to show it.
    await server.advance(10 * MINUTE_MS);
    const timeline = await settled(owner, id);
    assert.equal(timeline.at(-1)?.text, "写好了。");
    // One run asked for the address, and the other went on with it.
    assert.equal(timeline.filter(({ kind }) => kind === "run").length, 2);
    const { state } = await dataOf(owner.get<CardView>(`/v1/approvals/${card_id}`));
    // If the server dies when the address is stored, the decision isn't recorded yet, and the card
    // ends withdrawn. At the two later moments it stays approved.
    assert.equal(state, step === "stored" ? "withdrawn" : "approved_edited");
  });
}
