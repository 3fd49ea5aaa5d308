import type { TextBlock } from "@quorvane-ai/kiv-llm";
import { headOfText, tailOfText } from "@quorvane-ai/kiv-output-retention";

/** The head or the tail of a text, of at most `length` code units. A surrogate pair at the cut is left out. */
export function textSlice(text: string, length: number, tail: boolean): string {
  return tail ? tailOfText(text, length) : headOfText(text, length);
}

/** The longest head or tail whose price is within the budget. Empty when nothing fits. */
export function fitText(text: string, budget: number, tail: boolean, price: (block: TextBlock) => number): string {
  let fitting = 0;
  let most = text.length;
  while (fitting < most) {
    const length = Math.ceil((fitting + most) / 2);
    const slice = textSlice(text, length, tail);
    if (slice === "" || price({ type: "text", text: slice }) <= budget) fitting = length;
    else most = length - 1;
  }
  return textSlice(text, fitting, tail);
}
