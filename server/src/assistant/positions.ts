/*
 * Tells the model, and the person's start page, which positions the person has, and hands work to
 * one of them. `createAssistant` closes over the ports, and each method reads the positions anew,
 * so nothing is remembered between calls. Without the positions port a person simply has none: the
 * prompt says so, `direct` refuses, and `state` suggests creating one.
 */
import type { AssistantState, HandOff, PositionTarget } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Report } from "../assembly/server.ts";
import type { FilledPorts, Position, WorkMedia } from "./ports.ts";

const MAX_SUGGESTIONS = 4;

type Suggestion = AssistantState["suggestions"][number];

export interface AssistantDeps extends Pick<FilledPorts, "positions" | "inbound"> {
  /** Those that wait for the person. One is enough. */
  cards: (actor: Actor) => Promise<unknown[]>;
  report: Report;
}

/** What the assistant knows of a person's positions. */
export interface Assistant {
  promptLines(actor: Actor): Promise<string[]>;
  direct(actor: Actor, target: PositionTarget, text: string, media: WorkMedia): Promise<HandOff>;
  state(actor: Actor): Promise<AssistantState>;
}

export function createAssistant({ positions, inbound, cards, report }: AssistantDeps): Assistant {
  const mine = async (actor: Actor): Promise<Position[]> => positions?.mine(actor) ?? [];

  // A failure here is reported and costs only these lines. A failure to read the positions is not
  // caught and fails the whole prompt.
  async function inboundLines(actor: Actor): Promise<string[]> {
    try {
      return (await inbound?.promptLines(actor)) ?? [];
    } catch (error) {
      report("reading inbound messages for the assistant's prompt", error);
      return [];
    }
  }

  return {
    promptLines: async (actor) => [...positionLines(await mine(actor)), ...(await inboundLines(actor))],

    async direct(actor, target, text, media) {
      // The target may have been picked a while ago, so it is checked against what the person
      // holds now. A lost position gives a reason, not an error.
      const position = (await mine(actor)).find(({ position_id }) => position_id === target.position_id);
      if (!positions || !position) return { reason: "这个岗位不在你名下了，换一个再交" };
      const { position_id, name, duties } = position;
      const dutyOf = (id: string | undefined) => duties.find(({ role_id }) => role_id === id);
      // A role that is not among the person's duties is left out of the request, and the work
      // still goes to the position.
      const asked = dutyOf(target.role_id);
      const opened = await positions.open(actor, {
        position_id,
        ...(asked && { role_id: asked.role_id }),
        text,
        ...media,
      });
      const { matter_id, title } = opened;
      // The role that the opened matter reports comes before the one asked for. With neither among
      // the duties the name stays undefined.
      const duty_name = (dutyOf(opened.role_id) ?? asked)?.name;
      return { dispatch: { matter_id, title, position_id, position_name: name, duty_name } };
    },

    async state(actor) {
      const [held, waiting] = await Promise.all([mine(actor), cards(actor)]);
      // General positions get no suggestions but remain in `targets`, so work can still be handed
      // to them.
      const suggestions = workSuggestions(held.filter(({ general }) => !general));
      // Put in front before the cut, so that it is never the one to fall away.
      if (waiting.length > 0) suggestions.unshift({ kind: "cards", text: "今天有什么要我处理的？" });
      return {
        suggestions: suggestions.slice(0, MAX_SUGGESTIONS),
        targets: held.map(({ position_id, name, duties }) => ({ position_id, name, duties })),
      };
    },
  };
}

function positionLines(positions: Position[]): string[] {
  if (positions.length === 0) return ["用户现在还没有岗位：想交代事情时，告诉他先建一个岗位。"];
  return [
    "用户的岗位（交代事情时只能交给这些；派活时用这里的名字）：",
    ...positions.map(({ name, duties }) =>
      duties.length === 0 ? `- ${name}` : `- ${name}：${duties.map((duty) => duty.name).join("、")}`,
    ),
  ];
}

function workSuggestions(working: Position[]): Suggestion[] {
  // Someone who holds only general positions gets this suggestion too.
  if (working.length === 0) return [{ kind: "create_position", text: "帮我建一个岗位", href: "/org?tab=positions" }];
  // `toSorted` leaves `working` in its own order, from which the single task suggestion below is
  // taken. That one may therefore belong to a position other than the two busiest.
  const busiest = working.toSorted((a, b) => b.open_matters - a.open_matters).slice(0, 2);
  return [
    ...busiest.map(({ name }): Suggestion => ({ kind: "position", text: `${name}今天做了什么？` })),
    ...working.flatMap(taskSuggestions).slice(0, 1),
  ];
}

/**
 * Only roles with an assignment of the person's own count, and of their prompts only those that
 * start a task. The position's name and the prompt's label are joined into one sentence.
 */
function taskSuggestions({ name, roles }: Position): Suggestion[] {
  return roles
    .flatMap(({ my_assignment_id, quick_prompts = [] }) => (my_assignment_id ? quick_prompts : []))
    .filter(({ kind }) => kind === "start_task")
    .map(({ label }) => ({ kind: "dispatch", text: `让${name}${label.zh}` }));
}
