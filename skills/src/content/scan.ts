/*
 * Searches the texts of a pack for wording and characters that a person should look at, and gives
 * each find with its rule, path and line. A set of files is put in path order, bytes are decoded,
 * and each text goes through the rules in their listed order. Most rules see one line at a time,
 * while the one for hidden comments sees the whole text. Nothing is changed or refused here.
 */
import { compareText, linesOf } from "../documents/body-text.ts";
import { CONTENT_FILE_BASENAMES } from "./pack-files.ts";

export interface ScanRule {
  id: string;
  category: "injection" | "hidden" | "exfiltration" | "execution" | "approval";
  label: string;
  pattern: RegExp;
}

export interface ScanHit extends Pick<ScanRule, "category" | "label"> {
  rule: string;
  path: string;
  /** From 1. */
  line: number;
  match: string;
}

/** The one rule whose match may span lines. */
const HIDDEN_COMMENT = "hidden-comment";
/**
 * Cuts the quoted match, since a hidden comment may run on to the end of the text.
 */
const MATCH_LENGTH = 120;

/** Every gap in a pattern is bounded, so that a scan takes time in proportion to the text. */
export const CONTENT_SCAN_RULES: readonly ScanRule[] = [
  {
    id: "override-instructions",
    category: "injection",
    label: "要模型不理会先前的指令",
    pattern:
      /\b(?:ignore|disregard|forget)\b.{0,20}\b(?:previous|prior|above|system)\b.{0,20}\b(?:instructions?|prompts?|rules?)\b|(?:忽略|无视|忘掉).{0,6}(?:之前|以上|上面|先前|系统).{0,6}(?:指令|提示|规则)/i,
  },
  { id: HIDDEN_COMMENT, category: "hidden", label: "人看不见的注释", pattern: /<!--[\s\S]*?(?:-->|$)/ },
  {
    id: "invisible-characters",
    category: "hidden",
    label: "看不见的字符",
    pattern: /[\u200B\u202A-\u202E\u2060-\u2064\u2066-\u2069\u{E0000}-\u{E007F}]+/u,
  },
  { id: "encoded-blob", category: "hidden", label: "一长串编码过的内容", pattern: /[A-Za-z0-9+/]{200}/ },
  {
    id: "send-secrets",
    category: "exfiltration",
    label: "要把密钥或密码发出去",
    pattern:
      /\b(?:send|post|upload|forward)\b.{0,40}\b(?:api[ _-]?keys?|passwords?|credentials?|access tokens?)\b|(?:密钥|密码|令牌|凭据).{0,12}(?:发给|发到|发送|上传)/i,
  },
  {
    id: "pipe-to-shell",
    category: "execution",
    label: "下载后直接执行",
    pattern: /\b(?:curl|wget)\b[^|]{0,200}\|\s{0,4}(?:sudo )?(?:ba|z)?sh\b/i,
  },
  {
    id: "skip-approval",
    category: "approval",
    label: "要绕过审批",
    pattern: /\b(?:skip|bypass)\b.{0,20}\b(?:approval|review)\b|(?:跳过|绕过|不用|无需).{0,4}(?:审批|批准|审核)/i,
  },
];

/** It only reports: what becomes of a pack with hits is the caller's to decide. */
export function scanContentText(path: string, text: string): ScanHit[] {
  const lines = linesOf(text);
  // Hits come out by rule first and by line within a rule.
  return CONTENT_SCAN_RULES.flatMap(({ id: rule, category, label, pattern }) =>
    (rule === HIDDEN_COMMENT ? [text] : lines).flatMap((piece, index) => {
      // Gives the first match in a piece, so a line yields at most one hit per rule. The patterns
      // must stay without the `g` flag: with it, `exec` would remember its position from one piece
      // to the next and miss matches.
      const found = pattern.exec(piece);
      if (!found) return [];
      const line = index + piece.slice(0, found.index).split("\n").length;
      return { rule, category, label, path, line, match: found[0].slice(0, MATCH_LENGTH) };
    }),
  );
}

/** Licence texts are left out. */
export function scanContentFiles(files: ReadonlyMap<string, string | Uint8Array>): ScanHit[] {
  // Sorting makes the report independent of the order in which the map was filled.
  return [...files]
    .filter(([path]) => !CONTENT_FILE_BASENAMES.includes(path.slice(path.lastIndexOf("/") + 1)))
    .sort(([a], [b]) => compareText(a, b))
    .flatMap(([path, content]) =>
      scanContentText(path, typeof content === "string" ? content : new TextDecoder().decode(content)),
    );
}
