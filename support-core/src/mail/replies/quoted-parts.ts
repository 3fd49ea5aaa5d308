import { anyOf } from "@plenvaro/contracts/text";
import { opensQuotedMail } from "@plenvaro/contracts/mail";

/** A line that is nothing but a sign-off. "Thanks," is none: many go on to their question after it. */
const SIGNATURE_MARKER = anyOf(
  /^(?:--|[-_=*]{3,80}|—{1,3})$/,
  /^(?:sent from my|get outlook for|von meinem \w{2,20} gesendet|gesendet von|envoy(?:é|e) de(?:puis)? mon|enviado desde mi|inviato da(?:l mio)?|enviado do meu|发自我的|從我的|iphoneから送信)(?:.{0,60})$/,
  /^(?:(?:kind|best|warm|many)(?: kind| warm)? regards|regards|best wishes|yours (?:sincerely|faithfully|truly)|sincerely(?: yours)?|cheers)[,.!]?$/,
  /^(?:mit freundlichen gr(?:ü|ue|u)(?:ß|ss)en|(?:viele|beste|liebe|freundliche|herzliche) gr(?:ü|ue|u)(?:ß|ss)e|mfg|lg)[,.!]?$/,
  /^(?:(?:bien )?cordialement|(?:sinc(?:è|e)res |meilleures )?salutations(?: distingu(?:é|e)es)?|bien (?:à|a) vous)[,.!]?$/,
  /^(?:(?:un )?(?:cordial )?saludos?(?: cordiales)?|atentamente|(?:cordiali|distinti) saluti|atenciosamente|(?:com os )?melhores cumprimentos|abra(?:ç|c)os?)[,.!]?$/,
  /^(?:此致|敬礼|敬禮|祝好|顺祝商祺|順頌商祺|敬具)[，,。!！]?$/,
);

export interface StrippedMail {
  /** What is new in the mail. */
  text: string;
  /** The lines of the sender's signature. */
  signature_tail: string[];
  /**
   * What some write below or between the lines that they quote, and quotes of nobody in particular. An answer isn't
   * written from it, but rules read it.
   */
  also_said: string[];
}

/** "On … wrote:" may take up to three lines. */
const LONGEST_ATTRIBUTION = 3;

export function stripQuotedEmailParts(body: string | undefined): StrippedMail {
  const lines = (body ?? "")
    .replaceAll("\u00a0", " ")
    .trim()
    .split(/\r\n?|\n/);
  const kept: string[] = [];
  const signature_tail: string[] = [];
  const also_said: string[] = [];
  let isInSignature = false;
  for (const [at, line] of lines.entries()) {
    const said = line.trim();
    if (opensQuotedMail(lines, at)) {
      also_said.push(...unquotedIn(lines.slice(at)));
      break;
    }
    if (said === "" && kept.length === 0) continue;
    if (said.startsWith(">")) {
      also_said.push(said.replace(/^[>\s]+/, ""));
    } else if (isInSignature) {
      if (said !== "") signature_tail.push(said);
    } else if (kept.length > 0 && SIGNATURE_MARKER.test(said)) {
      isInSignature = true;
    } else {
      kept.push(line.trimEnd());
    }
  }
  return { text: kept.join("\n").trim(), signature_tail, also_said };
}

/** Only where each quoted line is marked can the writer's own be told from it. */
function unquotedIn(lines: readonly string[]): string[] {
  const said = lines.map((line) => line.trim()).filter((line) => line !== "");
  const quoteAt = said.findIndex((line) => line.startsWith(">"));
  if (quoteAt < 0 || quoteAt > LONGEST_ATTRIBUTION) return [];
  return said.slice(quoteAt).filter((line) => !line.startsWith(">"));
}

/** A mail as its answer needs it: what is new, and the orders that only the signature names. */
export function cleanInboundForDraft(body: string, findOrder?: (text: string) => string | undefined): string {
  const { text, signature_tail } = stripQuotedEmailParts(body);
  if (text === "") return body;
  if (!findOrder) return text;
  const seen = new Set([findOrder(text)]);
  const named = signature_tail.filter((line) => {
    const order = findOrder(line);
    if (order === undefined || seen.has(order)) return false;
    seen.add(order);
    return true;
  });
  return [text, ...named].join("\n");
}
