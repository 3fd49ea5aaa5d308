import assert from "node:assert/strict";
import { win32 } from "node:path";
import { test } from "node:test";
import { candidatePwshPaths } from "../src/index.ts";

test("PowerShell is looked for in its usual place, on the path, and where Windows has its own", () => {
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
  for (const [env, paths] of cases) assert.deepEqual(candidatePwshPaths(env, win32.join), paths);
});
