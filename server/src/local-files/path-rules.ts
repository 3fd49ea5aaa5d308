import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, posix, resolve, win32 } from "node:path";
import type { Environment } from "../assembly/server.ts";
import { realPathOf } from "./real-path.ts";

const ON_WINDOWS = process.platform === "win32";
const DEVICE_PATH = /^(?:[/\\]{2}[?.]|\\\?\?\\)/;

/** Why a typed path is refused, in words for the person. */
export function localPathProblem(path: string, win = ON_WINDOWS): string | undefined {
  if (path === "" || path.includes("\0")) return "路径是空的或者带了看不见的字符。";
  if (DEVICE_PATH.test(path)) {
    return "不认 \\\\?\\ / \\\\.\\ 这类设备路径，写成普通的完整路径（比如 C:\\Users\\…\\Downloads\\a.png）。";
  }
  if (path.startsWith("\\\\") || (win && path.startsWith("//"))) {
    return "不读网络共享上的文件（\\\\电脑名\\共享）：先把文件存到这台电脑的下载文件夹里。";
  }
  if (win ? /^[a-z]:[/\\]/i.test(path) : posix.isAbsolute(path)) return undefined;
  return "路径要写全（从盘符或根目录写起，比如 C:\\Users\\…\\Downloads\\a.png 或 ~/Downloads/a.png）。";
}

/** A root, the home folder and its parent, also behind a link. */
export function tooBroadToGrant(folder: string, win = ON_WINDOWS, home = homedir()): boolean {
  const rules = win ? win32 : posix;
  const formsOf = (path: string): string[] => {
    const written = rules.resolve(path);
    const forms = win === ON_WINDOWS ? [written, realPathOf(written)] : [written];
    return forms.map((form) => (win ? form.toLowerCase() : form));
  };
  const broad = formsOf(home).flatMap((form) => [form, rules.dirname(form)]);
  return formsOf(folder).some((form) => rules.dirname(form) === form || broad.includes(form));
}

/** The folders that count as granted: where people save what they mean to hand over. */
export function defaultLocalRoots(extra: readonly string[] = [], home = homedir()): string[] {
  const usual = ["Downloads", "Desktop", "OneDrive/Desktop", "OneDrive/桌面"].map((name) => join(home, name));
  const present = [...usual, ...extra].filter((folder) => folder !== "" && existsSync(folder));
  return [...new Set(present.map((folder) => realPathOf(resolve(folder))))];
}

/** On Windows never one from the search path: those take "C:" for the name of a host. */
export function systemTar(env: Environment = process.env, platform: NodeJS.Platform = process.platform): string {
  return platform === "win32"
    ? win32.join(env.SystemRoot || env.windir || "C:\\Windows", "System32", "tar.exe")
    : "tar";
}

export function homeOf(env: Environment): string {
  return (ON_WINDOWS ? env.USERPROFILE : env.HOME) || homedir();
}
