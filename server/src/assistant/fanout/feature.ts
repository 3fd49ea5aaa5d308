/*
 * Registers the fan-out with the assistant in two ways: as a tool that the model can call, and as
 * the port behind meeting plans, confirming and undoing. Both reach the same methods through
 * `brand.use(fanout)`.
 */
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { Fanout } from "./fanout.ts";

const words = (description: string) => ({ type: "string", description });

/**
 * The schema asks only for `text` in each item. `planTool` still answers with an error when no
 * usable draft comes out of the input.
 */
const PLAN_FANOUT = {
  name: "plan_fanout",
  description:
    "一段话、一份纪要或文件里有好几件事时用：拆成一张分派计划给用户看，他点「就这样」之后才分下去。只有一件事就用 hand_to_position。",
  input_schema: {
    type: "object",
    properties: {
      title: words("这一批的名字"),
      items: {
        type: "array",
        items: {
          type: "object",
          properties: {
            kind: { enum: ["task", "note", "memory"], description: "要做的事、岗位该知道的口径、用户自己的偏好" },
            text: words("内容。岗位看不到这段对话，所以要写全"),
            position: words("岗位的名字；全品牌都该知道的口径写「品牌」"),
            duty: words("用户点了名的职责"),
            why: words("为什么要做"),
            due: words("截止时间"),
            quote: words("它出自哪句原话"),
          },
          required: ["text"],
        },
      },
    },
    required: ["items"],
  },
};

/** Splits what a person hands to their assistant among their positions. Nothing goes out before they confirm the plan. */
export const fanout: Feature<Fanout> = defineFeature<Fanout>({
  name: "fanout",
  // Loaded on installation. The import at the top is of a type alone, so registering the feature
  // doesn't load its code.
  install: async (brand) => (await import("./fanout.ts")).createFanout(brand),
  assistant: {
    // The feature is asked for inside `run`, so building the list of tools doesn't need it.
    tools: (brand) => [{ ...PLAN_FANOUT, run: async (call) => (await brand.use(fanout)).planTool(call) }],
    // Each method fetches the feature when called, so the port itself can be handed out without
    // waiting.
    fanout: (brand) => ({
      planMeeting: async (actor, input) => (await brand.use(fanout)).planMeeting(actor, input),
      confirm: async (actor, request) => (await brand.use(fanout)).confirm(actor, request),
      undoNotes: async (actor, card_ids) => (await brand.use(fanout)).undoNotes(actor, card_ids),
    }),
  },
});
