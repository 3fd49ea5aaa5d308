/*
 * Gives the model its side of the cards: a tool that proposes one, and a notice that tells it what
 * became of them. The tool checks the call and answers with its id and the kind's invitation, but
 * stores nothing itself. The projection makes the card from the logged call and result, and
 * collects decisions in `unreported`, from which the notice is built.
 */
import { createNotice } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { defineTool, ToolArgsError, ToolContextUnavailableError, toolErrorMessage } from "@quorvane-ai/kiv-tools";
import type { ActionCardKind } from "./card.ts";
import { type CardState, PROPOSE_TOOL, REPORT_SOURCE } from "./projection.ts";

/** The tool only checks a proposal: the logged call and its result are the card. */
export const proposeTool = (kinds: ReadonlyMap<string, ActionCardKind>) =>
  defineTool({
    name: PROPOSE_TOOL,
    description:
      "Shows the user a card with a button for an action. Nothing happens until they use it, and you are told when they have decided. " +
      "Each kind of card has a skill that names its action and details: load that first.",
    parameters: {
      action: { type: "string", required: true, description: "The kind of card." },
      details: { type: "object", required: true, additionalProperties: true, description: "As its skill describes." },
    },
    output: {
      schema: {
        type: "object",
        properties: { callId: { type: "string", required: true }, invitation: { type: "string", required: true } },
      },
      render: (_, { callId, invitation }) => [
        { type: "text", text: `Card ${callId} is proposed; nothing has been done yet. ${invitation}` },
      ],
    },
    execute({ action, details }, { agent, callId, parent }) {
      if (!agent || agent.session.header.origin === "subagent" || parent !== undefined) {
        throw new ToolContextUnavailableError(
          `only the top-level agent can propose a card, by calling ${PROPOSE_TOOL} directly`,
        );
      }
      const kind = kinds.get(action);
      if (!kind) {
        // With the kind "enable" of the skill "plugins", the list reads "enable (skill plugins)",
        // so the model can correct its call.
        const known = Array.from(kinds.values(), (other) => `${other.action} (skill ${other.skill})`);
        throw new ToolArgsError([`unknown action "${action}"; the actions are: ${known.join(", ")}`]);
      }
      // Only the success of the parse counts. Its value is dropped, so the card keeps the details
      // as the model wrote them, without defaults.
      try {
        // The arguments are frozen, and a schema may fill in defaults.
        kind.details.parse(structuredClone(details));
      } catch (error) {
        throw new ToolArgsError([`details: ${toolErrorMessage(error)}; see the skill ${kind.skill}`]);
      }
      return { callId, invitation: kind.invitation };
    },
  });

/** The notice of the decisions that the model doesn't know yet, if there are any. */
export function reportOf(
  { unreported }: CardState,
  kindOf: (action: string) => ActionCardKind | undefined,
): UserMessage | undefined {
  // The projection appends each new decision, so the last entry has the highest sequence number.
  const last = unreported.at(-1);
  if (!last) return undefined;
  const decisions = unreported.map(({ decision }) => decision);
  // A failed card with data gives `- Card call-1 (enable): failed {"tries":1}`.
  const lines = decisions.map(
    ({ callId, action, phase, data }) =>
      `- Card ${callId} (${action}): ${phase}${data === undefined ? "" : ` ${JSON.stringify(data)}`}`,
  );
  // The set holds guidance that several cards share only once. A kind that can't be found adds
  // none.
  const guidance = new Set(decisions.flatMap(({ action }) => kindOf(action)?.statusGuidance ?? []));
  const summary = decisions.map(({ action, phase }) => `${action}: ${phase}`).join(", ");
  const notice = createNotice(REPORT_SOURCE, ["Action cards have changed:", ...lines, ...guidance].join("\n"), summary);
  // A decision that is recorded before this notice reaches the log is still due afterwards.
  return { ...notice, source: { ...notice.source, throughSeq: last.seq } };
}
