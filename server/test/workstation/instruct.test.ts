/*
 * Follows an instruction on a card to its effects: it reaches a run in the card's matter and, if
 * it is to last, becomes a rule card that changes the role's prompts once approved. startDesk
 * supplies the server and the cards, `instruct` sends the text, and `decide` settles the rule
 * card. The results are read from the prompts that the model received, from the catalog or from
 * the roleRules module. The last test damages the stored rules instead.
 */
import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { CatalogEntry, Instructed } from "@plenvaro/api";
import { addModelSource, dataOf, givePosition, type Person } from "../../src/testing/index.ts";
import { workstation } from "../../src/workstation/feature.ts";
import { roleRules } from "../../src/workstation/rules/feature.ts";
import { cardsOf, decide, draftFor } from "../cards/card-kit.ts";
import { openMatter, promptOf, settled } from "../runs/run-kit.ts";
import { deskPath, startDesk } from "./desk-kit.ts";

const RULE = "Never promise a delivery date.";

/**
 * Goes through the person's own desk, so who sends it matters as much as which card it names.
 */
function instruct(person: Person, card_id: string, text: string, lasting?: boolean) {
  return person.post<Instructed>(deskPath(person, `cards/${card_id}/instruct`), { text, lasting });
}

test("an instruction reaches the card's matter, and once approved as a rule, every later run of that role", async (t) => {
  const { server, support, propose } = await startDesk(t);
  // Four answers for four runs: the first matter, its rework, and then a new matter each for
  // support and the owner.
  const model = await addModelSource(t, server.owner, {
    answers: Array.from({ length: 4 }, () => ({ text: "Done." })),
  });
  // `nth` counts the model's requests over the whole test, whoever caused them, so the calls have
  // to keep their order.
  const promptOfRun = async (person: Person, nth: number): Promise<string> => {
    await settled(person, (await openMatter(person, "Look at the queue")).id);
    return promptOf(await model.received(nth));
  };
  const matter = await openMatter(support, "Answer the customer");
  await settled(support, matter.id);
  const card = await propose({ subject: { object: { type: "thread", id: "t1" }, matter_id: matter.id } });

  const { run_id, rule_card_id = "" } = await dataOf(instruct(support, card.id, RULE, true));
  await settled(support, matter.id);
  assert.ok(run_id);
  const reworking = promptOf(await model.received(2));
  // In the rework the text stands as a plain instruction. The leading dash marks an entry among
  // the role's rules, and it isn't one yet.
  assert.ok(reworking.includes(RULE) && !reworking.includes(`- ${RULE}`));

  await dataOf(decide(support, rule_card_id));
  await server.advance(0);
  // After a restart the rule can't come from memory, so the next prompt shows that it was stored.
  await server.restart();
  assert.ok((await promptOfRun(support, 3)).includes(`- ${RULE}`));
  // The owner has another role, so the rule is missing from their prompt in any form.
  assert.ok(!(await promptOfRun(server.owner, 4)).includes(RULE));
});

test("a rule is catalogued when it is proposed, and one that is blocked or rejected leaves nothing in the book", async (t) => {
  const { server, support, propose } = await startDesk(t);
  const entries: CatalogEntry[] = [];
  // Replaces the catalog of the running server with one that collects entries, before anything is
  // proposed.
  server.inside.shared(workstation).catalog = async () => ({
    record: (entry) => entries.push(entry),
    noteDuplicate: () => undefined,
  });
  const { id } = await propose();

  // Without `lasting` this is a conflict, though the same card accepts a lasting rule further
  // down.
  assert.equal((await instruct(support, id, "Shorter, please")).error?.code, "conflict");
  assert.equal((await instruct(server.owner, id, RULE, true)).error?.code, "forbidden");
  assert.equal((await instruct(support, id, "x".repeat(501), true)).error?.code, "invalid_input");
  // Only 47 characters, so it isn't the length that is refused but the text, which has the shape
  // of a secret key.
  assert.equal((await instruct(support, id, `Use sk-${"a1B2".repeat(10)}`, true)).error?.code, "invalid_input");
  const offer = await propose({ kind: "work_handoff", role_id: "common.owner" });
  assert.equal((await instruct(support, offer.id, RULE, true)).error?.code, "conflict");
  // None of the five refusals got as far as the catalog.
  assert.equal(entries.length, 0);

  const { rule_card_id = "" } = await dataOf(instruct(support, id, "规".repeat(80), true));
  // The entry is there before anybody has decided. Its title is cut from 80 characters to 60, and
  // its id is built from that of the rule card.
  assert.partialDeepStrictEqual(entries, [{ id: `rule:${rule_card_id}`, title: "规".repeat(60) }]);
  await dataOf(decide(support, rule_card_id, { action: "reject" }));
  await server.advance(0);
  const rules = await server.inside.brands.forWorkspace(support.workspace_id).use(roleRules);
  assert.deepEqual(rules.sectionsOf("dtc.support"), []);
});

test("proposing a colleague's rule again leaves their card as it is, and a rule holds in no other brand", async (t) => {
  const { server, support, propose } = await startDesk(t);
  const colleague = await givePosition(server, await server.addPerson(), "customer-care");
  // Made through cardsOf, because `propose` addresses its cards to support unless told otherwise.
  const theirs = await cardsOf(server).propose(draftFor([colleague], { text: "Hi" }, { role_id: "dtc.support" }));
  const { rule_card_id = "" } = await dataOf(instruct(support, (await propose()).id, RULE, true));
  await dataOf(instruct(colleague, theirs.id, RULE, true));
  // The colleague offered the same text for the same role, and a revision of 1 means that the
  // first card wasn't rewritten by it.
  assert.equal(cardsOf(server).require(rule_card_id).revision, 1);

  await dataOf(decide(support, rule_card_id));
  await server.advance(0);
  const sectionsIn = async ({ workspace_id }: Person) =>
    (await server.inside.brands.forWorkspace(workspace_id).use(roleRules)).sectionsOf("dtc.support").length;
  // Both brands are asked for the same role id, so the 0 shows that rules are kept for each brand
  // apart.
  assert.deepEqual([await sectionsIn(support), await sectionsIn(await server.addBrand())], [1, 0]);
});

test("a damaged rule file is set aside and reported, and reads as no rules", async (t) => {
  const { server } = await startDesk(t);
  // Stopped first, so that no running server can write over the damaged file and the next start
  // has to read it.
  await server.stop();
  // Valid JSON of the wrong shape: it parses, but it is an object and not a list.
  writeFileSync(join(server.dataDir, "role-rules.json"), '{"not":"a list"}');
  await server.restart();
  const rules = await server.inside.brands.forWorkspace(server.owner.workspace_id).use(roleRules);
  assert.deepEqual([rules.sectionsOf("dtc.support"), server.reports.length], [[], 1]);
  // The pattern demands something after `.json`, so the file's usual name doesn't count, only a
  // copy under a longer one.
  assert.ok(readdirSync(server.dataDir).some((name) => /^role-rules\.json.+/.test(name)));
});
