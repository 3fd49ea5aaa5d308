/** Lines that open an earlier mail which the writer's client has quoted. */
const QUOTE_MARKERS: readonly RegExp[] = [
  /^\s*-{2,40} ?(?:original message|forwarded message|ursprüngliche nachricht|message d'origine|mensaje original|messaggio originale|mensagem original|原始邮件|原始郵件|回复的原邮件|元のメッセージ) ?-{2,40}/i,
  /^\s*On\b.{1,300}\bwrote:$/i,
  /^\s*Am\b.{1,200}\bschrieb\b.{0,200}:$/,
  /^\s*(?:Le|El|Il|Em)\b.{1,300}(?:a écrit|escribió|ha scritto|escreveu) ?:$/,
  /^.{0,300}\d.{0,200}(?:写道|寫道)[:：]$/,
  /^\s*\d{4}年.{1,300}<[^\s<>@]{1,64}@[^\s<>]{1,255}>[:：]$/,
  /^\s*(?:From|Von|De|Da|发件人|寄件者|差出人) ?[:：].{0,200}(?:<|mailto:)[^\s<>@]{1,64}@/i,
];

/** Whether the quoted mail begins at this line. "On … wrote:" may be wrapped over up to three. */
export function opensQuotedMail(lines: readonly string[], at: number): boolean {
  const line = lines[at] ?? "";
  if (QUOTE_MARKERS.some((marker) => marker.test(line))) return true;
  return /^\s*On\b/i.test(line) && lines.slice(at, at + 3).some((next) => /\bwrote:$/i.test(next));
}
