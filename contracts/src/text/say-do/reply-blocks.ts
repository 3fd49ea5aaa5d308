import { recordOf, recordsOf, textOf } from "../lenient.ts";

/** A line of a reply, or a whole code fence with its opening and closing lines. */
export type ReplyBlock =
  | { kind: "prose" | "quotation" | "code"; text: string }
  | { kind: "view"; text: string; body: string };

const FENCE = "```";
const VIEW_TAG = "kiv-ui";
const QUOTED_WORDS = /`[^`\n]{0,200}`|「[^「」\n]{0,200}」|“[^“”\n]{0,200}”|"[^"\n]{0,200}"/g;
const DRAFT_TITLE = /草稿|待审|待批|审批|\bdraft\b|\bapproval\b/i;
const DECIDING_LABEL =
  /"label"\s{0,8}:\s{0,8}"(?:确认|立即)?(?:批准|同意|通过|发送|发出|发布|approve|send|publish|post)/i;

/** Joined with line feeds, the blocks are the reply again. */
export function replyBlocks(reply: string): ReplyBlock[] {
  const blocks: ReplyBlock[] = [];
  let fenced: string[] | undefined;
  for (const line of textOf(reply).split("\n")) {
    const start = line.trimStart();
    if (fenced) {
      fenced.push(line);
      if (!start.startsWith(FENCE)) continue;
      blocks.push(closedFence(fenced));
      fenced = undefined;
    } else if (start.startsWith(FENCE)) {
      fenced = [line];
    } else {
      blocks.push({ kind: start.startsWith(">") ? "quotation" : "prose", text: line });
    }
  }
  if (fenced) blocks.push({ kind: "code", text: fenced.join("\n") });
  return blocks;
}

/** What the agent says in its own voice: no code, no views, nothing that it quotes, no marks of emphasis. */
export function spokenText(reply: string): string {
  return replyBlocks(reply)
    .filter(({ kind }) => kind === "prose")
    .map(({ text }) => text.replace(QUOTED_WORDS, "「」").replaceAll("**", ""))
    .join("\n");
}

/**
 * Whether a view imitates an approval card: it shows a text, and calls it a draft or offers to approve or send it.
 * A form that asks the person something is none.
 */
export function isFormDraft(body: string): boolean {
  const view = parsedView(body);
  const items = recordsOf(view.items);
  if (!items.some((item) => textOf(item.body).trim() !== "")) return false;
  return DECIDING_LABEL.test(body) || [view, ...items].some(({ title }) => DRAFT_TITLE.test(textOf(title)));
}

export function formDraftIn(reply: string): boolean {
  return replyBlocks(reply).some((block) => block.kind === "view" && isFormDraft(block.body));
}

/** The titles and texts of a view as a Markdown quotation. */
export function quotedFormText(json: string): string {
  const texts = recordsOf(parsedView(json).items)
    .flatMap(({ title, body }) => [textOf(title), textOf(body)])
    .filter((text) => text.trim() !== "");
  const text = texts.length > 0 ? texts.join("\n\n") : textOf(json).trim();
  return `> ${text.replaceAll("\n", "\n> ")}`;
}

function closedFence(lines: string[]): ReplyBlock {
  const text = lines.join("\n");
  const tag = lines[0]?.trim().slice(FENCE.length).trim();
  return tag === VIEW_TAG ? { kind: "view", text, body: lines.slice(1, -1).join("\n") } : { kind: "code", text };
}

function parsedView(json: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(textOf(json)));
  } catch {
    // Models write broken JSON, which is then a view without items.
    return {};
  }
}
