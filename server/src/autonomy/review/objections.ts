/*
 * Sorts what customers wrote into objection themes by regular expression and returns the themes
 * that at least two texts raised, with counts and a few sample lines. Inquiries and messages are
 * first brought to one shape: a text to match and a line to show. Each text counts for one theme
 * at most. Inquiries go through before messages, so they fill the samples first.
 */
import { cutText } from "@plenvaro/contracts/text";

export interface ObjectionInquiry {
  subject: string;
  commitments: readonly string[];
  platform?: string | undefined;
  from_masked: string;
}

/** A stored message fits it. */
export interface ObjectionMessage {
  folder_kind: string;
  subject: string;
  text: string;
  snippet: string;
  source?: string | undefined;
  from: { email?: string | undefined };
}

export type ObjectionCluster = {
  key: string;
  label: string;
  count: number;
  samples: string[];
};

/** The first that matches counts. */
export const OBJECTION_PATTERNS: readonly { key: string; label: string; re: RegExp }[] = [
  {
    key: "price",
    label: "嫌价格高",
    re: /too expensive|overpriced|cheaper|(?:better|lower|best) price|太贵|便宜点|价格高|降价/i,
  },
  { key: "moq", label: "起订量太高", re: /\bmoq\b|minimum order|起订量/i },
  { key: "shipping_cost", label: "运费和关税", re: /shipping (?:cost|fee)|customs (?:fee|dut)|import dut|运费|关税/i },
  {
    key: "delivery",
    label: "交期和物流慢",
    re: /lead time|delayed|(?:not|n't) (?:arrived|received)|still waiting|交期|没收到|太慢|延误/i,
  },
  {
    key: "quality",
    label: "质量问题",
    re: /defective|broken|damaged|poor quality|stopped working|质量|破损|坏了|瑕疵/i,
  },
  {
    key: "fit",
    label: "尺码或规格不合",
    re: /too (?:small|big|large|tight)|(?:not|n't) fit|wrong size|尺码不|不合适|不兼容/i,
  },
  { key: "returns", label: "退换和退款", re: /refund|return (?:it|this|policy|label)|退款|退货|换货/i },
  { key: "certification", label: "认证和合规", re: /certificat|compliance|认证|检测报告/i },
  { key: "payment", label: "付款方式", re: /payment (?:terms|failed|method)|账期|付款方式|支付失败/i },
];

const MOST_SAMPLES = 3;
const SAMPLE_LENGTH = 68;

/** The objections that came up more than once, the most frequent first. */
export function clusterObjections(
  inquiries: readonly ObjectionInquiry[],
  messages: readonly ObjectionMessage[],
): ObjectionCluster[] {
  // Mail in the sent folder is left out, so a reply that offers a refund isn't counted as an
  // objection.
  const received = messages.filter(({ folder_kind }) => folder_kind !== "sent");
  const clusters = new Map<string, ObjectionCluster>();
  for (const { text, sample } of [...inquiries.map(voiceOfInquiry), ...received.map(voiceOfMessage)]) {
    // The order of the patterns decides mixed texts: "it came broken, refund me" counts as
    // quality, which stands before returns. The expressions must stay without the g flag, which
    // would make `test` remember a position from one text to the next.
    const pattern = OBJECTION_PATTERNS.find(({ re }) => re.test(text));
    if (!pattern) continue;
    const { key, label } = pattern;
    const cluster = clusters.get(key) ?? { key, label, count: 0, samples: [] };
    clusters.set(key, cluster);
    cluster.count += 1;
    if (cluster.samples.length < MOST_SAMPLES) cluster.samples.push(sample);
  }
  // The sort is stable, so themes with equal counts stay in the order in which they first came up.
  return [...clusters.values()].filter(({ count }) => count >= 2).sort((a, b) => b.count - a.count);
}

/**
 * Keeps the domain only when at least two characters stand before the @. A shorter local part
 * loses the domain too, and a name of one or two characters is cut to one.
 */
export function maskSender(sender = ""): string {
  const name = sender.trim();
  if (name === "") return "匿名客户";
  const at = name.indexOf("@");
  if (at >= 2) return `${cutText(name, 2)}***${name.slice(at)}`;
  return `${cutText(name, name.length <= 2 ? 1 : 2)}***`;
}

function voiceOfInquiry({ subject, commitments, platform = "mail", from_masked }: ObjectionInquiry) {
  const sample = `[RFQ ${platform} ${from_masked}] ${cutText(subject, SAMPLE_LENGTH)}`;
  return { text: [subject, ...commitments].join(" ").trim(), sample };
}

/**
 * The snippet stands in for an empty body. The sample shows the subject alone where there is one,
 * so the words that matched may not appear in it.
 */
function voiceOfMessage({ subject, text: body, snippet, source = "email", from }: ObjectionMessage) {
  const text = `${subject} ${body || snippet}`.trim();
  return { text, sample: `[${source} ${maskSender(from.email)}] ${cutText(subject || text, SAMPLE_LENGTH)}` };
}
