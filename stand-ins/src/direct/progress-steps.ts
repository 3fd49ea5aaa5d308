// The steps of the "progress" events that a runtime sends. Each comment says what the event's note holds.

/** How many steering lines were taken. */
export const STEER_STEP = "steer";
/** The budget that ran out. */
export const WRAP_UP_STEP = "wrap_up";
/** The tool whose repeated failure ends the turn. */
export const REPEAT_HALT_STEP = "repeat_halt";
/** How many equal calls were made in a row. */
export const REPEAT_CALL_STEP = "repeat_call";
/** How many distinct items a search has returned, when its last call brought none. */
export const NO_NEW_RESULTS_STEP = "no_new_results";
/** How many tool results were cleared from the history. */
export const COMPACT_STEP = "compact";
/** Why a channel refused a draft. */
export const CHANNEL_GUARD_STEP = "channel_guard_rewrite";
/** For the person: why the model is asked again, and when. */
export const MODEL_RETRY_STEP = "model_retry";
/** For the person: which model source failed, and which one answered. */
export const MODEL_SWITCH_STEP = "model_switch";
/** Nothing. It tells the idle watchdog that a long answer is still coming in. */
export const MODEL_STREAMING_STEP = "model_streaming";
/** `PRIOR_CARDS_NOTE`, or a self-check's outcome, "|" and the beginning of the words that it caught. */
export const SELF_CHECK_STEP = "say_do_selfcheck";

/** Cards of earlier turns count for this run. */
export const PRIOR_CARDS_NOTE = "prior_cards";
/** Opens the caught words when they promised a standing rule, not a card. */
export const RULE_MARK = "规则：";

export const SELF_CHECK_OUTCOMES = ["rewritten", "recovered", "retracted"] as const;
export type SelfCheckOutcome = (typeof SELF_CHECK_OUTCOMES)[number];
