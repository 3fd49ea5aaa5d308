import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { textOf } from "../lenient.ts";
import { blockJson, nodeText, recordsInView, replyBlocks } from "../reply-blocks.ts";

const DRAFT_TITLE = /草稿|待审|待批|审批|\bdraft\b|\bapproval\b/i;
const DECIDING_LABEL =
  /^(?:确认并?|立即|confirm (?:and|&) )?(?:批准|同意|通过|发送|发出|发布|approve|send|publish|post)/i;

/**
 * Whether a view imitates an approval card: it shows a text, and calls it a draft or offers to approve or send it.
 * A form that asks the person something is none.
 */
export function isFormDraft(body: string): boolean {
  const nodes = recordsInView(blockJson(body));
  return (
    nodes.some((node) => shownText(node).trim() !== "") &&
    nodes.some((node) => decides(node) || DRAFT_TITLE.test(textOf(node.title)))
  );
}

export function formDraftIn(reply: string): boolean {
  return replyBlocks(reply).some((block) => block.kind === "view" && isFormDraft(block.body));
}

/** The titles and texts of a view's items as a Markdown quotation. */
export function quotedFormText(json: string): string {
  const view = blockJson(json);
  const items = isRecord(view) && view.type === undefined ? view.items : view;
  const texts = recordsInView(items)
    .flatMap((node) => [textOf(node.title), shownText(node)])
    .filter((text) => text.trim() !== "");
  const text = texts.length > 0 ? texts.join("\n\n") : textOf(json).trim();
  return `> ${text.replaceAll("\n", "\n> ")}`;
}

/** A draft may also stand in a text area, ready to be edited. */
function shownText(node: Record<string, unknown>): string {
  return node.type === "textarea" ? textOf(node.value) : nodeText(node);
}

function decides({ type, label }: Record<string, unknown>): boolean {
  return (type === "button" || type === "submit") && DECIDING_LABEL.test(textOf(label));
}
