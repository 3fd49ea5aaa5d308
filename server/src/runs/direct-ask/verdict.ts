import type { JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { namesOf } from "./card-face.ts";
import { cardAskedFor } from "./reading/card-asks.ts";
import { acceptedOffer, commandIn, restrains } from "./reading/command.ts";
import { namedIn } from "./reading/scope.ts";
import { asAsked, ownTextOf, previousAgentTurn, previousHumanTurns, type Conversation } from "./reading/turns.ts";
import { kindOf } from "./words/action-kinds.ts";
import { POINTING } from "./words/commands.ts";
import { HOLD } from "./words/restraints.ts";

export interface DirectVerdict {
  kind: "direct";
  clause: string;
  /** The person wants time to take it back. */
  hold: boolean;
  /** The person named a time to come. */
  later: boolean;
}

/** "ask": the person said to act, but not on which thing. */
export type Verdict = { kind: "none" } | (Omit<DirectVerdict, "kind"> & { kind: "ask" }) | DirectVerdict;

const NONE = { kind: "none" } as const;

/** Nobody writes this much to give an order: it holds something pasted. */
const LONGEST_ORDER = 2_000;

/**
 * Whether the person has told the agent to do what the tool does. The input is the model's, so it only tells which
 * thing was meant: it never makes a command of words that are none.
 */
export function verdictOf(request: Conversation, tool: string, input: JsonObject): Verdict {
  const conversation = asAsked(request);
  const kind = kindOf(tool);
  const said = ownTextOf(conversation, conversation.turns.at(-1));
  if (!kind || !said || said.length > LONGEST_ORDER) return NONE;

  const agentTurn = previousAgentTurn(conversation);
  const places = [input.channel, membersOf(input.target).id].flatMap((name) => textOf(name) ?? []);
  const names = [...namesOf(input), ...places];
  if (restrains(said, kind) || cardAskedFor(said, tool, agentTurn, names)) return NONE;

  const [earlier] = previousHumanTurns(conversation, 1);
  const hold = HOLD.test(said);
  const command = commandIn(said, kind, earlier);
  if (command) {
    // A reply always has its target.
    const isNamed = kind === "mail" || namedIn(said, names) || POINTING.test(command.clause);
    return { kind: isNamed ? "direct" : "ask", ...command, hold };
  }
  const accepted = agentTurn === undefined ? undefined : acceptedOffer(said, kind, agentTurn, earlier);
  return accepted ? { kind: "direct", ...accepted, hold } : NONE;
}
