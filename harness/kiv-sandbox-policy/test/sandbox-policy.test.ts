/*
 * Checks the package's functions directly, without a `Context`: escalation arguments, grants, path
 * containment, the telling apart of runner and command failures, and the text for the model. Most
 * tests are tables of inputs with the expected result last, run through one loop. The directories
 * and links they need are made once when the module loads, shared between the tests, and removed
 * by the `after` hook.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import {
  additionalRoot,
  classifyRunnerFailure,
  isLexicallyUnder,
  isPathUnder,
  isRunnerSpawnFailure,
  matchesSignature,
  renderPolicyContext,
  resolveAdditionalWritableRoots,
  SandboxUnavailableError,
  validateEscalationArgs,
} from "../src/index.ts";

/**
 * Expected values below are physical paths, so `home` must not contain a link, as the system's
 * temporary directory may.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), "sandbox-policy-")));
after(() => rmSync(home, { recursive: true }));
const work = join(home, "work");
const link = join(home, "link");
const file = join(work, "file");
mkdirSync(join(work, "inner"), { recursive: true });
// The name begins with "work" without lying in it, which would fool a plain comparison of
// prefixes.
mkdirSync(join(home, "workshop"));
symlinkSync(work, link);
const circle = join(home, "circle");
// A link to itself can never be resolved; following it fails with ELOOP.
symlinkSync(circle, circle);
writeFileSync(file, "");

test("another mode is asked for with a reason, or not at all", () => {
  // Each row holds a mode, a justification and the expected message, where undefined means
  // accepted. The row with a blank justification and no mode fixes the order of the checks: the
  // missing mode is reported, not the blank text.
  const cases: [string | undefined, string | undefined, string | undefined][] = [
    [undefined, undefined, undefined],
    ["read-only", "Just looking.", undefined],
    ["read-only", undefined, "invalid escalation: sandbox_permissions requires a justification"],
    [undefined, " ", "invalid escalation: justification is only valid together with sandbox_permissions"],
    ["read-only", "   ", "invalid justification: expected a non-empty sentence"],
  ];
  for (const [mode, justification, message] of cases) {
    const check = (): void => validateEscalationArgs(mode, justification);
    if (message === undefined) check();
    else assert.throws(check, { name: "SandboxEscalationError", code: "SANDBOX_ESCALATION_INVALID_ARGUMENT", message });
  }
});

test("only what can be enforced can be granted", () => {
  // The first of two equal entries keeps its place, so the order is that of the input and not
  // sorted.
  assert.deepEqual(resolveAdditionalWritableRoots(["/b", "/a", "/b"]), ["/b", "/a"]);
  assert.equal(resolveAdditionalWritableRoots([]), undefined);
  // One entry is relative, the other absolute but with a NUL byte. Each comes after a good one,
  // which doesn't save the list.
  for (const bad of ["a", "/a\0"])
    assert.throws(() => resolveAdditionalWritableRoots(["/b", bad]), /without NUL bytes$/);

  assert.equal(additionalRoot(`${work}/inner/..`), work);
  const cases: [string, string][] = [
    [link, `use the physical directory path ${JSON.stringify(work)}; symlinked grants are not supported`],
    [file, "expected an existing directory"],
    [join(home, "missing"), "cannot read the directory: ENOENT"],
  ];
  // Just the start of the message is compared, since the text after ENOENT comes from the
  // platform.
  for (const [path, detail] of cases) {
    assert.throws(
      () => additionalRoot(path),
      ({ code, message }: Error & { code: string }) =>
        code === "SANDBOX_INVALID_ROOT" &&
        message.startsWith(`Invalid additional writable directory ${JSON.stringify(path)}: ${detail}`),
    );
  }
});

test("a path is under a root when it leads there, however it is written", async () => {
  // Some rows turn on more than the text. "work/../workshop/new" begins with the root but leaves
  // it. "link/missing/new" doesn't exist, yet is inside because its existing part leads to `work`.
  // A root may be written through a link too, and a missing root contains nothing here.
  const cases: [string, string, boolean][] = [
    [file, `${work}/`, true],
    [work, work, true],
    [join(home, "workshop"), work, false],
    [`${work}/../workshop/new`, work, false],
    [join(link, "missing", "new"), work, true],
    [join(work, "inner"), link, true],
    [file, join(home, "missing"), false],
    [home, work, false],
    ["/etc/passwd", "/", true],
  ];
  for (const [path, root, expected] of cases)
    assert.equal(await isPathUnder(path, root), expected, `${path} in ${root}`);
  // These paths need not exist, as only their text is compared. The third argument says whether
  // case matters; the Windows rows also mix separators and end the root with one.
  assert.equal(isLexicallyUnder("/Work/x", "/work", false), true);
  assert.equal(isLexicallyUnder("/Work/x", "/work", true), false);
  assert.equal(isLexicallyUnder("C:\\Work/x", "c:\\work\\", false, "win32"), true);
  assert.equal(isLexicallyUnder("C:\\workshop", "C:\\work", false, "win32"), false);
});

test("a failure of the runner is told from one of the command", () => {
  // `allowedExitCodes` lists the codes with which a signature counts as a failure: "never mind" is
  // reported for 7 but not for 1. The blank signature must match nothing, or the space in "never
  // mind" would be a hit.
  const rules = [
    { fatalSignatures: ["never"], allowedExitCodes: [7] },
    { fatalSignatures: ["bwrap:", " "], informationalLines: ["bwrap: using a fallback"] },
  ];
  // The second line is informational in spite of its case. The third merely begins with that text,
  // so it is the first real hit and the one returned, ahead of "bwrap: again".
  const stderr = "hello\r\nBWRAP: Using a fallback\r\nbwrap: Using a fallback failed\r\nbwrap: again";
  const cases: [number | null, string, string | undefined][] = [
    [1, stderr, "bwrap: Using a fallback failed"],
    [0, stderr, undefined],
    [null, stderr, undefined],
    [1, "never mind", undefined],
    [7, "never mind", "never mind"],
  ];
  for (const [exitCode, text, detail] of cases) assert.equal(classifyRunnerFailure(exitCode, text, rules), detail);
  assert.match(
    new SandboxUnavailableError("read-only", "x").message,
    /^sandbox mode "read-only" is .* Runner failure: x$/,
  );

  // Either `path` or `syscall` may name the program. ENOENT and ELOOP can also come from the
  // working directory, so a missing or circular one means that the runner can't be blamed. EAGAIN
  // says nothing about the program being absent.
  const failures: [object, string | undefined, string, boolean][] = [
    [{ code: "ENOENT", syscall: "spawn bwrap", path: "bwrap" }, "bwrap", work, true],
    [{ code: "ENOENT", syscall: "spawn bwrap" }, "bwrap", work, true],
    [{ code: "ENOENT", syscall: "spawn" }, "bwrap", work, false],
    [{ code: "ENOENT", syscall: "spawn", path: "bash" }, "bwrap", work, false],
    [{ code: "ENOENT", syscall: "spawn bwrap", path: "bwrap" }, "bwrap", join(home, "missing"), false],
    [{ code: "ELOOP", syscall: "spawn bwrap", path: "bwrap" }, "bwrap", circle, false],
    [{ code: "EAGAIN", syscall: "spawn bwrap", path: "bwrap" }, "bwrap", work, false],
    [{ code: "ENOENT", syscall: "spawn bwrap", path: "bwrap" }, undefined, work, false],
  ];
  for (const [error, program, workdir, expected] of failures) {
    assert.equal(isRunnerSpawnFailure(error, program, workdir), expected, JSON.stringify(error));
  }
  const signatures = ["Read-only file system"];
  // Case is ignored, but the exit code must not be 0, as the next line shows.
  assert.equal(matchesSignature(1, "touch: a: read-only file system", signatures), true);
  assert.equal(matchesSignature(0, "touch: a: read-only file system", signatures), false);
  assert.equal(matchesSignature(1, "touch: a: no such file", signatures), false);
});

test("the model is told where it may write", () => {
  // The backslash and the quotes show that the path is written as a JSON string, so it can't end
  // its own quotation early.
  const policy = { mode: "workspace-write", workspaceRoot: 'C:\\a "b"' } as const;
  const own = 'under the session workspace: "C:\\\\a \\"b\\"". Some platform temporary areas may also be writable.';
  assert.ok(renderPolicyContext(policy).endsWith(own));
  const more = renderPolicyContext({ ...policy, additionalWritableRoots: ["/x", "/y"] });
  assert.match(
    more,
    /"\. Additional writable directories: \["\/x","\/y"\]\. On Windows, .* sandboxed processes\. Some/,
  );
});
