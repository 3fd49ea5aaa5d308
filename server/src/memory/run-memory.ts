/*
 * Brings memory into a run's prompt and takes new memories out of the run when it ends.
 * `sectionsFor` gathers the entries in force from the run's layers, lets `pickForRun` choose among
 * them and marks the chosen ones as used. `afterRun` gives the automatic memory the person's own
 * turns and the tags in the answers, then reports the outcome on the matter. Both depend on
 * `isSaidBy`, which keeps the words of others from passing for the person's wishes.
 */
import type { Actor } from "@plenvaro/contracts";
import type { PromptSection, RunTurn } from "@plenvaro/contracts/runs";
import {
  type AutoMemory,
  type AutoMemorySettings,
  type MemoryCandidate,
  type MemoryLayer,
  memoryPrompt,
  type MemoryTable,
  pickForRun,
  rememberInstructions,
  splitRememberTags,
  type TableMemory,
} from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import type { RunEnd, RunOpening } from "../runs/run-part.ts";
import { work } from "../work/feature.ts";
import type { MemoryAccess } from "./access.ts";
import { outcomeLines } from "./outcome-lines.ts";

export interface RunMemory {
  /** What the run's prompt says of memory. The entries in it count as used. */
  sectionsFor(run: RunOpening): PromptSection[];
  withoutTags(text: string): string;
  /** Keeps what the run's own person taught it, and tells the matter. */
  afterRun(end: RunEnd): Promise<void>;
}

interface RunMemoryDeps {
  brand: Pick<Brand, "id" | "clock" | "use">;
  table: MemoryTable;
  entries: TableMemory;
  auto: AutoMemory;
  access: MemoryAccess;
  settings: AutoMemorySettings;
  ruleSentences(this: void): Promise<string[] | undefined>;
}

/**
 * Memory's sections take this number and the two after it, 60 to 62.
 */
const SECTION_ORDER = 60;

export function createRunMemory(deps: RunMemoryDeps): RunMemory {
  const { brand, table, entries, auto, access, settings, ruleSentences } = deps;
  const workspace_id = brand.id;

  // Without a position for the assignment the `position` key is left out, and callers must do
  // without that layer.
  function layersOf(actor: Required<Actor>): { role: MemoryLayer; position?: MemoryLayer; company: MemoryLayer } {
    const position = access.positionOf(actor);
    return {
      role: { workspace_id, tier: "role", scope_id: actor.role_id },
      ...(position && { position: { workspace_id, tier: "position", scope_id: position } }),
      company: { workspace_id, tier: "company", scope_id: workspace_id },
    };
  }

  function candidatesOf(actor: Required<Actor>): MemoryCandidate[] {
    const layers = layersOf(actor);
    return (["role", "position", "company"] as const).flatMap((layer) =>
      (layers[layer] ? entries.inForce(layers[layer]) : []).map((entry) => ({ entry, layer, pinned: entry.pinned })),
    );
  }

  return {
    sectionsFor({ actor, brief, turns }) {
      const now = brand.clock.now();
      const picks = pickForRun(candidatesOf(actor), {
        taskText: brief,
        now,
        scorer: (tokens) => table.scoreTokens(workspace_id, tokens),
      });
      // Entries that are in force but weren't picked don't count as used. The mark gets the same
      // `now` as the choice.
      const ids = [...picks.resident, ...picks.recalled].map(({ entry }) => entry.id);
      table.markUsed(workspace_id, ids, now);

      const { resident, recalled } = memoryPrompt(picks);
      // The same condition under which `afterRun` accepts tags, so that the model isn't taught to
      // write tags that would be ignored. With one turn of the person and one mail, `howTo` is
      // empty and the filter below drops its section.
      const mayWrite = turns.every((turn) => isSaidBy(actor.person_id, turn));
      const howTo = mayWrite ? rememberInstructions(settings.get(workspace_id, actor.person_id)) : "";
      return [
        { id: "memory", name: "记忆", order: SECTION_ORDER, text: resident },
        { id: "memory-recall", name: "相关记忆", order: SECTION_ORDER + 1, text: recalled, tail: true },
        { id: "memory-how-to", name: "怎么记", order: SECTION_ORDER + 2, text: howTo, tail: true },
      ].filter(({ text }) => text !== "");
    },

    withoutTags: (text) => splitRememberTags(text).text,

    async afterRun({ request, result, turns }) {
      const { id: run_id, matter_id, actor } = request;
      const { person_id } = actor;
      const own = turns.filter((turn) => isSaidBy(person_id, turn));
      // When the run's person said nothing, nothing is learned and the matter gets no line.
      if (own.length === 0) return;
      // A mail can say "记住：…" too, and talk the model into a tag: tags count only where nobody else has spoken.
      const answers = own.length === turns.length ? result.outputs.filter((output) => output.kind === "answer") : [];
      const { role, position, company } = layersOf(actor);
      // The role's layer is the home of what is learned. The company layer is offered as `brand`
      // only for an owner, in line with the rule for writing by hand. `hasReadOthers` becomes true
      // with a single tool call, or with a turn that comes from neither the agent nor this person.
      const outcome = await auto.afterRun({
        actor,
        brief: own.map(({ text }) => text),
        items: answers.flatMap(({ text }) => splitRememberTags(text).items),
        hasReadOthers:
          result.usage.tool_calls > 0 ||
          request.turns.some((turn) => turn.by !== "agent" && !isSaidBy(person_id, turn)),
        layers: {
          home: role,
          position,
          brand: access.isOwner(person_id) ? company : undefined,
          seen: position ? [position, company] : [company],
        },
        origin: { run_id, matter_id },
        ruleSentences: await ruleSentences(),
      });
      // By now the memory has done its part; a run without a matter merely has no timeline to
      // report on.
      if (matter_id === undefined) return;
      const matters = (await brand.use(work)).work;
      // Each line becomes an event of its own. Equal refusals are already merged: two entries
      // written and two asks refused for the same reason give three events.
      for (const text of outcomeLines(outcome)) {
        matters.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: "memory" }, run_id });
      }
    },
  };
}

/**
 * Both halves are needed: a colleague's turn is also by a `person`, but under another id.
 */
function isSaidBy(person_id: string, turn: RunTurn): boolean {
  return turn.by === "person" && turn.person_id === person_id;
}
