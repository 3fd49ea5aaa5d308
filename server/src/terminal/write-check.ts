import { isAbsolute, posix, sep } from "node:path";
import { expandHome, isInside, realPathOf } from "../local-files/index.ts";

export interface WriteCheck {
  command: string;
  cwd: string;
  homeDir: string;
  workspaceRoot: string;
  tmpRoot: string;
}

const WRITE_VERB_RE = new RegExp(
  [
    /(?<![\w.-])(?:rm|rmdir|mv|cp|mkdir|touch|tee|ln|dd|chmod|chown|truncate|install|rsync|shred|unlink|tar|zip|unzip|wget|patch)(?![\w./-])/,
    /(?<![\w.-])(?:del|erase|copy|move|ren|(?:Remove|Copy|Move|New|Rename)-Item|(?:Set|Add)-Content|Out-File)(?![\w./-])/,
    /\b(?:sed|perl)\b[^\n;|&]*\s(?:-[a-z]*i|--in-place)/,
    /\bcurl\b[^\n;|&]*\s(?:-[a-z]*o\b|--output)/,
    /\bgit\s+(?:clone|init)\b|\s-delete\b/,
    /(?<![\d>=-])>>?(?![>&]|\s*\/dev\/null)/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "i",
);
const WRITING_INTERPRETER =
  /\b(?:python3?|node|ruby|perl|pwsh|powershell)\b[^\n;|&]*?(?:write|open\([^)\n]{0,500}["'][wa])/i;
const REDIRECT = /(?<![\d>])>>?\s*["']?([^\s"'|;&>]+)/g;
/** Of `--to=/a` it takes the value. A quoted word may hold blanks. */
const WORD = /(?<=^|[\s=(])(?:[\w-]+=)?(?:"([^"\n]+)"|'([^'\n]+)'|["']?([^\s"'|;&>()]+))/g;
const HOME_VARIABLE = /^\$(?:HOME\b|\{HOME\})/;
const SYSTEM_PATH = /^\/(?:$|dev\/|bin\/|usr\/bin\/|opt\/homebrew\/|System\/)/;

/**
 * The real paths outside its own directories that a command looks likely to write. It is a guess from the text, made to
 * ask a person in time: what holds a command in is the sandbox.
 */
export function findExternalWritePaths({ command, cwd, homeDir, workspaceRoot, tmpRoot }: WriteCheck): string[] {
  if (!WRITE_VERB_RE.test(command) && !WRITING_INTERPRETER.test(command)) return [];
  const roots = [workspaceRoot, tmpRoot].map(realPathOf);
  const isSafe = (path: string) => roots.some((root) => isInside(root, path));
  const place = realPathOf(cwd);
  const expand = (word: string) => expandHome(word.replace(HOME_VARIABLE, "~"), homeDir);

  const targets = Array.from(command.matchAll(REDIRECT), ([, target = ""]) => expand(target));
  const words = wordsOf(command).map(expand);
  // From a safe place any word may lead out, through ".." or a link. From elsewhere every word would.
  const isPath = (word: string) =>
    isAbsolute(word) ? !SYSTEM_PATH.test(posix.normalize(word)) : isSafe(place) || word.split(/[/\\]/).includes("..");
  const found = [...targets.filter((target) => target !== "/dev/null"), ...words.filter(isPath)]
    .map((path) => realPathOf(isAbsolute(path) ? path : place + sep + path))
    .filter((path) => !isSafe(path));
  return found.length === 0 && !isSafe(place) ? [place] : [...new Set(found)];
}

/** A quoted word counts whole, and as a command of its own: `sh -c "rm ~/a"`. */
function wordsOf(text: string): string[] {
  return [...text.matchAll(WORD)].flatMap(([, double, single, bare = ""]) => {
    const quoted = double ?? single;
    if (quoted === undefined) return [bare];
    return /^[~/.$]/.test(quoted) ? [quoted] : wordsOf(quoted);
  });
}
