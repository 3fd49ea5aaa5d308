/*
 * Turns free text into the facts that a draft needs from a person, and words each as a question. A
 * customer's message and a description of what is missing are both matched against `NEED_SPECS`,
 * where the first match or the order of rows decides. A recognised fact takes its specification's
 * key, anything else a key made from its own words, and fields with equal keys are merged.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutText } from "@plenvaro/contracts/text";
import { type DraftChannel, type GapStore, NEED_SPECS, type NeedSpec, ONE_OFF } from "./need-specs.ts";

/** One fact that a draft needs from a person. */
export interface GapField {
  /** A specification's, or "ask:" and the words of a free question. */
  key: string;
  label: string;
  placeholder?: string;
  store: GapStore;
  product?: string;
  /** The sender's sentence that asked for it. */
  asked_in?: string;
}

const ASK_PREFIX = "ask:";
const READ_CHARS = 8000;
const SENTENCE = /[^.!?。！？\n]+[.!?。！？]?/g;
const QUESTION =
  /[?？吗呢]$|请问|多[久少长大重]|怎么|有没有|能不能|^(?:what|how|when|where|which|do|does|is|are|can|could)\b/i;
/** A bracket holds its own commas. */
const SEGMENT = /(?:（[^（）]*）|\([^()]*\)|[^、，,；;])+/g;

/**
 * On the "support" channel, "Is there a warranty? What is the MOQ?" gives the warranty alone,
 * since the `moq` row is limited to "b2b". Sentences are trimmed before the test because
 * `QUESTION` is anchored at both ends.
 */
export function detectNeeds(inbound: string, channel: DraftChannel): { spec: NeedSpec; asked_in: string }[] {
  const sentences = cutText(inbound, READ_CHARS).match(SENTENCE) ?? [];
  const questions = sentences.map((sentence) => sentence.trim()).filter((sentence) => QUESTION.test(sentence));
  return NEED_SPECS.filter(({ channels }) => channels?.includes(channel) ?? true).flatMap((spec) => {
    const question = questions.find((sentence) => spec.words.test(sentence));
    return question === undefined ? [] : { spec, asked_in: cutText(question, 160) };
  });
}

export function gapFieldsOf(
  missing: string,
  { channel, product }: { channel: DraftChannel; product?: string | undefined },
): GapField[] {
  const wholeField = (label: string): GapField => {
    const key = `${ASK_PREFIX}${singleSpaced(label).toLowerCase()}`;
    if (ONE_OFF.test(label)) return { key, label, store: "once" };
    return { key, label, store: channel === "b2b" ? "b2b_fact" : "policy", ...(product && { product }) };
  };
  const labels = new Set(missing.match(SEGMENT)?.map((segment) => segment.trim()));
  const segments = [...labels].filter(Boolean).map((label) => ({
    label,
    spec: ONE_OFF.test(label) ? undefined : NEED_SPECS.find(({ words }) => words.test(label)),
  }));
  // The text stays one field when no part matches a specification. "订单号、颜色" is such a case, and
  // because `ONE_OFF` finds the order number in it, the whole field is stored "once".
  if (!segments.some(({ spec }) => spec)) return [wholeField(missing)];

  const fields = segments.map(({ label, spec }): GapField => {
    if (!spec) return wholeField(label);
    const { key, placeholder, store } = spec;
    // "退货地址、退款时间" gives two `returns` fields that both carry the joined label, and the filter
    // below keeps the first. On b2b a product fact moves to "b2b_fact" but still names its
    // product, because that test looks at the specification's own store.
    return {
      key,
      label: segments.flatMap((other) => (other.spec === spec ? other.label : [])).join("、"),
      placeholder,
      store: channel === "b2b" && store !== "company_profile" ? "b2b_fact" : store,
      ...(product && store === "product" && { product }),
    };
  });
  return fields.filter((field) => field === fields.find(({ key }) => key === field.key));
}

export function needGapQuestion({ key, label, product, asked_in }: GapField): string {
  const [head = ""] = label.split("（");
  const name = key.startsWith(ASK_PREFIX) ? label.trim() : `${product ? `${product} 的` : ""}${head.trim()}`;
  return cutText(asked_in ? `${name}（来信原话：${singleSpaced(asked_in)}）` : name, 200);
}
