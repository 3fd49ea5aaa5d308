/*
 * Checks how a command name turns into the path of a program. The first test looks at the list of
 * paths that executableCandidates derives from command, environment, platform and working
 * directory; the platform is an argument, so rows for Linux and Windows run side by side. The
 * second asks a running service to choose among files on disk, and also fixes which complaint wins
 * when a lookup has been aborted.
 */
import { SubprocessExecutableNotFoundError } from "@quorvane-ai/kiv-subprocess";
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { executableCandidates } from "../src/executable.ts";
import { startRuntime } from "./support.ts";

test("a command is looked for where the platform's own search looks", () => {
  // The variable is spelled Path here and PATH in a later win32 row; both spellings have to be
  // found.
  const windows = { Path: "C:\\one;D:\\two" };
  // Each row ends with the exact candidates in order, or with a pattern for the error. In
  // /one::two the empty entry means the working directory, giving /cwd/git, and the relative entry
  // two becomes /cwd/two/git. A backslash is an ordinary character on Linux, so a\b stays a bare
  // name, while bin\x on win32 is a relative path and is refused.
  const cases: [string, NodeJS.Platform, Record<string, string>, string[] | RegExp][] = [
    ["git", "linux", { PATH: "/one::two" }, ["/one/git", "/cwd/git", "/cwd/two/git"]],
    ["git", "linux", {}, ["/cwd/git"]],
    ["/bin/git", "linux", {}, ["/bin/git"]],
    ["a\\b", "linux", { PATH: "/one" }, ["/one/a\\b"]],
    ["./x", "linux", {}, /command "\.\/x" is a relative path; use an absolute path or a bare PATH name/],
    [
      "git",
      "win32",
      { ...windows, PathExt: ".EXE;.CMD" },
      ["C:\\one\\git.EXE", "C:\\one\\git.CMD", "D:\\two\\git.EXE", "D:\\two\\git.CMD"],
    ],
    [
      "git",
      "win32",
      { PATH: "C:\\one" },
      [".COM", ".EXE", ".BAT", ".CMD"].map((extension) => `C:\\one\\git${extension}`),
    ],
    ["python3.12", "win32", windows, ["C:\\one\\python3.12", "D:\\two\\python3.12"]],
    ["bin\\x", "win32", windows, /relative path/],
  ];
  for (const [command, platform, env, expected] of cases) {
    const find = (): string[] =>
      executableCandidates(command, env, platform, platform === "win32" ? "C:\\cwd" : "/cwd");
    if (expected instanceof RegExp) assert.throws(find, expected);
    else assert.deepEqual(find(), expected);
  }
});

test("the first file that can be run is the one", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "kiv-path-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const at = (name: string): string => join(directory, name);
  for (const name of ["directory", "plain", "linked"]) mkdirSync(at(name));
  // Directories normally carry execute permission, so a check of the permission alone would take
  // this one for the program.
  mkdirSync(at("directory/tool"));
  writeFileSync(at("plain/tool"), "", { mode: 0o644 });
  // The link has to be followed to see that it can be run, but the answer expected below is the
  // path of the link, not its target.
  symlinkSync(process.execPath, at("linked/tool"));
  const { subprocess } = (await startRuntime(t)).root;
  const PATH = ["directory", "plain", "missing", "linked"].map(at).join(":");

  assert.equal(await subprocess.resolveExecutable("tool", { PATH }), at("linked/tool"));
  await assert.rejects(subprocess.resolveExecutable(at("plain/tool")), {
    name: "SubprocessExecutableNotFoundError",
    message: `subprocess-local: command "${at("plain/tool")}" is not an executable file`,
  });
  await assert.rejects(subprocess.resolveExecutable("other", { PATH }), SubprocessExecutableNotFoundError);
  const aborted = AbortSignal.abort(new Error("enough"));
  // The empty name is reported although the signal has already been aborted. For the commands
  // below the abort comes first, even for ./tool, which is a relative path.
  await assert.rejects(subprocess.resolveExecutable("", {}, aborted), /executable must be non-empty/);
  for (const command of ["tool", "./tool"]) {
    await assert.rejects(subprocess.resolveExecutable(command, { PATH }, aborted), /enough/);
  }
});
