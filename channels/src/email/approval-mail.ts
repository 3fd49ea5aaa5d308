import { redactOutboundText, type DecisionAction } from "@plenvaro/contracts";
import { sanitizeLabel } from "@plenvaro/contracts/label";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const TITLE_CHARS = 120;

/** The decisions that a link can carry. An edited approval is none: a link has no room for the edit. */
const LINK_LABELS = new Map<string, string>([
  ["approve", "批准"],
  ["reject", "驳回"],
  ["defer", "稍后再说"],
] satisfies [DecisionAction, string][]);

export interface MailedCard {
  id: string;
  /** Good for one decision, of this recipient on this revision. */
  decision_token: string;
  title: string;
  summary: string;
  /** "redacted" when the recipient may see only a masked view. */
  view?: string;
}

export interface DecisionLink {
  action: string;
  label: string;
  url: string;
}

export function decisionLinks(
  base: string,
  card: Pick<MailedCard, "id" | "decision_token">,
  actions: readonly string[] = [...LINK_LABELS.keys()],
): DecisionLink[] {
  return actions.flatMap((action) => {
    const label = LINK_LABELS.get(action);
    if (label === undefined) return [];
    const query = new URLSearchParams({ item_id: card.id, decision_token: card.decision_token, action });
    return { action, label, url: `${base}${base.includes("?") ? "&" : "?"}${query.toString()}` };
  });
}

export function renderApprovalEmail(
  card: MailedCard,
  links: readonly DecisionLink[],
): { subject: string; text: string } {
  // Redacted before the cut, which could leave half a secret that no pattern knows.
  const title = sanitizeLabel(
    redactOutboundText("card_payload", sanitizeLabel(card.title, card.title.length)),
    TITLE_CHARS,
  );
  const lines = [
    title,
    "",
    redactOutboundText("card_payload", card.summary),
    "",
    ...links.map(({ label, url }) => `${label}：${url}`),
    "",
    card.view === "redacted" ? "（本邮件为脱敏视图，完整内容请到工作台查看）" : "",
    "链接一次有效；同一条审批被他人处理后，本邮件的链接会失效。",
  ];
  return { subject: `[审批] ${title}`, text: lines.join("\n").trim() };
}

/** The fields that a decision callback brings: as a link, a query, a form, JSON or an object. */
export function flatten(payload: unknown): Record<string, unknown> | undefined {
  if (payload instanceof URLSearchParams) return Object.fromEntries(payload);
  if (typeof payload !== "string") return isRecord(payload) ? payload : undefined;
  const text = payload.trim();
  if (text === "") return undefined;
  if (!/^[{[]/.test(text)) return flatten(new URLSearchParams(text.slice(text.indexOf("?") + 1)));
  try {
    return flatten(JSON.parse(text));
  } catch {
    // Broken JSON carries no decision.
    return undefined;
  }
}
