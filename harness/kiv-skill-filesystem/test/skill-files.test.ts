/*
 * Runs the plugin against real files in a temporary directory, and the parser on its own. The
 * shared setup registers the plugin with a fresh context, collects formatted warnings and returns
 * helpers that write a file, list skills as one line of text, and wait for a listing to become
 * what is expected. The tests cover precedence between roots, refused front matter, watching with
 * and without polling, and the eviction of projects.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test, type TestContext } from "node:test";
import { format } from "node:util";
import { SkillRegistry } from "@quorvane-ai/kiv-skill";
import { Context } from "@quorvane-ai/trellon";
import * as skillFiles from "../src/index.ts";
import { parseSkillFile } from "../src/skill-file.ts";

const file = (name: string, description = "d", more = "") =>
  `---\nname: ${name}\ndescription: ${description}\n${more}---\nBody`;

async function start(t: TestContext, config: object) {
  // The temporary directory may itself lie behind a link; resolving it keeps the paths in the
  // tests equal to the resolved ones.
  const base = await realpath(await mkdtemp(join(tmpdir(), "skills-")));
  const root = new Context();
  const warnings: string[] = [];
  root.logger = { ...root.logger, warn: (...parts: unknown[]) => void warnings.push(format(...parts)) };
  // The context is disposed before the files go, so no watcher is left looking at a directory that
  // is being deleted.
  t.after(() => root.fiber.dispose().then(() => rm(base, { recursive: true })));
  await root.plugin(SkillRegistry);
  await root.plugin(skillFiles, { kivHome: join(base, "kiv"), agentsHome: join(base, "agents"), ...config });
  const put = async (path: string, text: string): Promise<void> => {
    await mkdir(dirname(join(base, path)), { recursive: true });
    await writeFile(join(base, path), text);
  };
  const list = async (cwd = "project"): Promise<string> =>
    (await root.skills.list({ cwd: join(base, cwd) }))
      .map(({ name, description }) => `${name}=${description}`)
      .join(" ");
  const until = async (expected: string): Promise<void> => {
    for (;;) {
      // The listener is in place before the listing is read. The other way round, a change that
      // came between the two would be missed and the wait could go on for good.
      const change = new Promise<void>((resolve) => root.once("skills/change", () => resolve()));
      if ((await list()) === expected) return;
      await change;
    }
  };
  return { root, base, warnings, put, list, until };
}

test("the nearest root wins a name, and a bad file hides no other", async (t) => {
  const { base, put, list, warnings } = await start(t, { watch: false });
  // Both project roots offer "a" and .kiv wins; "b" is in .agents and in the home root, and the
  // project's wins. Three files must not show up at all: the one under .system, the one a level
  // too deep, and the one ending in .MD.
  const files = {
    "project/.git/HEAD": "",
    "project/.kiv/skills/x/SKILL.md": file("a", "project"),
    "project/.agents/skills/a.md": file("a", "second"),
    "project/.agents/skills/b.md": file("b", "second"),
    "kiv/skills/b.md": file("b", "home"),
    "kiv/skills/.system/SKILL.md": file("system"),
    "kiv/skills/x/deeper/SKILL.md": file("deep"),
    "kiv/skills/Guide.MD": file("upper"),
    "kiv/skills/bad.md": "No front matter",
    "elsewhere/SKILL.md": file("c", "linked"),
  };
  for (const [path, text] of Object.entries(files)) await put(path, text);
  await symlink(join(base, "elsewhere"), join(base, "kiv/skills/link"));
  await symlink("nowhere", join(base, "kiv/skills/dangling"));
  // A link that points to itself, so reading it fails with ELOOP.
  await symlink("SKILL.md", join(base, "kiv/skills/x/SKILL.md"));
  assert.equal(await list("project/src"), "a=project b=second c=linked");
  // The dot matches no line break, so the three warnings must follow each other directly and in
  // this order.
  assert.match(
    warnings.join("\n"),
    /bad.md ignored: missing YAML.*\n.*dangling ignored: failed to follow.*\n.*x.SKILL.md ignored: ELOOP/,
  );
});

test("front matter", () => {
  // The first entry fails because front matter must start at the very first character, the third
  // because four dashes don't close it.
  const refused = [
    [`\n${file("a")}`, /missing YAML frontmatter/],
    ["---\n---\nBody", /missing YAML frontmatter/],
    ["---\nname: a\ndescription: d\n----\n", /missing YAML frontmatter/],
    [file("[a"), /invalid YAML frontmatter/],
    [file("a", '""'), /requires name and description/],
    [file("Big_Name"), /invalid skill name "Big_Name"/],
    [file("a", "d", "disable-model-invocation: 2\n"), /invalid invocation frontmatter: .* must be a boolean/],
    [file("a", "d", "userInvocable: false\n"), /use "user-invocable"/],
  ] as const;
  for (const [text, message] of refused) assert.throws(() => parseSkillFile(text), message);
  // With every line break turned into CRLF, the quoted "No" must still read as false, and the
  // second `---` must stay in the content.
  assert.deepEqual(
    parseSkillFile(`${file("a", "d", 'user-invocable: "No"\n')}\n---\nMore\n`.replaceAll("\n", "\r\n")),
    {
      name: "a",
      description: "d",
      invocation: { modelInvocable: true, userInvocable: false },
      content: "Body\r\n---\r\nMore",
    },
  );
});

// Neither the root nor its project directory exists at first, so watching has to begin further up.
// The timeout ends the test if an awaited change never arrives.
for (const watchUsePolling of [false, true]) {
  test(
    `a root is followed as it comes, changes, goes and comes again (polling: ${watchUsePolling})`,
    { timeout: 60_000 },
    async (t) => {
      const { base, put, list, until } = await start(t, {
        watchUsePolling,
        watchPollIntervalMs: 10,
        watchStabilityThresholdMs: 10,
      });
      assert.equal(await list(), "");
      for (const description of ["new", "edited"]) {
        await put("project/.kiv/skills/a/SKILL.md", file("a", description));
        await until(`a=${description}`);
      }
      await rm(join(base, "project/.kiv"), { recursive: true });
      await until("");
      await put("project/.kiv/skills/b.md", file("b"));
      await until("b=d");
    },
  );
}

test("a project that is no longer watched is read again", async (t) => {
  const { put, list } = await start(t, { watchMaxProjects: 1, watch: false });
  assert.equal(await list("one"), "");
  await list("two");
  // Listing "two" pushed "one" out, as the limit is 1. Had the empty listing of "one" stayed
  // cached, this file would go unnoticed, since nothing is watched here.
  await put("one/.kiv/skills/a.md", file("a"));
  assert.equal(await list("one"), "a=d");
});
