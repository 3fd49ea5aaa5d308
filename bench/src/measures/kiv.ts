/*
 * Times a program from its launch until it reports ready, against a bare process that imports the
 * same modules. While preparing, it runs the program once with a tracer that records the loaded
 * modules, then turns that record into the floor's script. What remains between the two is the
 * program's own work at start. All the files, the home directory included, live in one temporary
 * directory.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Measure } from "../measure.ts";

const SOURCES = join(import.meta.dirname, "../../../harness/kiv/src");
const PROGRAM = join(SOURCES, "main.ts");

/** Takes the place of the front end and ends the process as soon as everything has started. */
const READY_PLUGIN = `
export const name = "ready";
export function apply(ctx) {
  ctx.effect(() => ctx.get("appReady").onReady(() => ctx.get("appExit")(0)));
}
`;

/** Writes down every module that a process loads. */
const TRACER = `
import { writeFileSync } from "node:fs";
import { registerHooks } from "node:module";
const modules = new Set();
registerHooks({ load: (url, context, next) => (modules.add(url), next(url, context)) });
process.on("exit", () => {
  writeFileSync(process.env.TRACE, [...modules].map((url) => "import " + JSON.stringify(url) + ";").join("\\n"));
});
`;

const start: Measure = {
  name: "kiv from start to ready, against importing the same modules",
  limit: 1.5,
  async prepare() {
    const directory = await mkdtemp(join(tmpdir(), "kiv-bench-"));
    const place = (name: string): string => join(directory, name);
    // JSON.stringify makes the path a valid string literal in the generated script, even with
    // backslashes. That script loads the modules with a dynamic import, because a static one would
    // be resolved before the compile cache is enabled.
    const cache = JSON.stringify(place("home/cache/compile"));
    const files = {
      "ready.mjs": READY_PLUGIN,
      "ready.yml": `- { id: headless, name: ${JSON.stringify(place("ready.mjs"))} }\n`,
      "tracer.mjs": TRACER,
      "floor.mjs": `import { enableCompileCache } from "node:module";\nenableCompileCache(${cache});\nawait import("./modules.mjs");\n`,
    };
    for (const [name, content] of Object.entries(files)) await writeFile(place(name), content);
    const run = async (...args: string[]): Promise<void> => {
      const env = { ...process.env, KIV_HOME: place("home"), TRACE: place("trace.mjs") };
      const child = spawn(process.execPath, args, { cwd: directory, env, stdio: "inherit" });
      // A process killed by a signal gives null as its code, which counts as a failure too. If the
      // spawn itself fails, once rejects on the error event.
      const [code] = (await once(child, "exit")) as [number | null];
      if (code !== 0) throw new Error(`${args.join(" ")} ended with status ${code}`);
    };
    // These arguments serve both the traced run and the timed ones, so the floor's list matches
    // what is timed.
    const program = ["--require", join(SOURCES, "thread-start.js"), PROGRAM, "--patch", place("ready.yml"), "headless"];
    // The tracer has to come before the program's path, since Node passes whatever follows the
    // script on to the script. It writes its list when the process exits, so the file can't be
    // read before this run has ended.
    await run("--import", pathToFileURL(place("tracer.mjs")).href, ...program);
    const modules = (await readFile(place("trace.mjs"), "utf8")).split("\n");
    // The program itself would start once more, and data that a module requires can't be imported as it is.
    const others = modules.filter((line) => !line.includes(pathToFileURL(PROGRAM).href) && !line.includes(".json"));
    await writeFile(place("modules.mjs"), others.join("\n"));
    return {
      floor: () => run(place("floor.mjs")),
      work: () => run(...program),
      end: () => rm(directory, { recursive: true }),
    };
  },
};

export const measures: Measure[] = [start];
