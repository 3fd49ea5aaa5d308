/*
 * Zod schemas for what a person sends to the chat routes. Turns and hand-offs both extend Said, so
 * a limit changed there holds for both.
 */
import { z } from "zod";
import { SentMedia } from "../shared/sent-media.ts";

/**
 * Trimming comes before the length checks, so "   " shrinks to nothing and is refused.
 */
const Id = z.string().trim().min(1).max(200);
/**
 * May be empty; RenameBody and a card's label add min(1).
 */
const Title = z.string().trim().max(200);

const Fact = z.object({ k: z.string().max(200), v: z.string().max(4_000) });
const QuotedCard = z.object({ kind: Id, id: Id, label: Title.min(1), facts: z.array(Fact).max(50).default([]) });

const Said = SentMedia.extend({
  text: z.string().max(100_000).optional(),
  /** The cards that the person takes along from the workstation. */
  cards: z.array(QuotedCard).max(5).optional(),
});

export const TurnBody = Said.extend({
  regenerate: z.boolean().optional(),
  target: Id.optional(),
  model: Id.optional(),
  reasoning_effort: z.string().max(20).optional(),
  web_search: z.boolean().optional(),
  knowledge: z.boolean().optional(),
});

export const HandOffBody = Said.extend({ position_id: Id, role_id: Id.optional() });
export const NewSessionBody = z.object({ title: Title.optional() });
export const RenameBody = z.object({ title: Title.min(1) });
