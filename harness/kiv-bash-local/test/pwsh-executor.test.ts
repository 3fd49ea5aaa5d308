/*
 * Checks which PowerShell programs are considered, in what order, and which one is then picked.
 * The second test takes the list from candidatePwshPaths and plays a disk on which just some of
 * those paths exist.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { candidatePwshPaths } from "../src/index.ts";
import { pwshProgram } from "../src/pwsh-paths.ts";

test("PowerShell is looked for in its usual place, on the path, and where Windows has its own", () => {
  // The PATH of the second case has three entries: the blanks around the first go, the empty
  // second is dropped, and the third loses its quotes.
  const cases: [Record<string, string>, string[]][] = [
    [
      {},
      ["C:\\Program Files\\PowerShell\\7\\pwsh.exe", "C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe"],
    ],
    [
      { ProgramFiles: "D:\\P", SystemRoot: "D:\\W", PATH: ' C:\\a ;;"C:\\b c"' },
      [
        "D:\\P\\PowerShell\\7\\pwsh.exe",
        "C:\\a\\pwsh.exe",
        "C:\\b c\\pwsh.exe",
        "D:\\W\\System32\\WindowsPowerShell\\v1.0\\powershell.exe",
      ],
    ],
  ];
  for (const [env, paths] of cases) assert.deepEqual(candidatePwshPaths(env), paths);
});

test("the best PowerShell that is there runs the commands", () => {
  const env = { PATH: "C:\\a" };
  const [usual = "", onPath = "", own = ""] = candidatePwshPaths(env);
  // The present files are listed worst first, so it is the order of the candidates that decides.
  const cases: [NodeJS.Platform, present: string[], string][] = [
    ["win32", [own, onPath, usual], usual],
    ["win32", [own, onPath], onPath],
    ["win32", [own], own],
    ["darwin", [], "pwsh"],
    ["linux", [], "pwsh"],
  ];
  for (const [platform, present, expected] of cases) {
    const program = pwshProgram(platform, env, (path) => present.includes(path));
    assert.equal(program, expected);
  }
  assert.throws(() => pwshProgram("win32", env, () => false), /no PowerShell was found/);
});
