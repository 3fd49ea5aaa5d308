// Types, lint, format, the package graph and the borders between features. Directories given as arguments narrow what
// is reported to what lies below.
import { spawn } from "node:child_process";
import { join, relative, resolve } from "node:path";
import { featureBorderFaults } from "./feature-borders.ts";
import { packageGraphFaults } from "./package-graph.ts";
import { repositoryRoot, workspaces } from "./workspaces.ts";

/**
 * An empty `report` means that the check passed; the summary and the exit code both rest on that.
 */
interface Outcome {
  name: string;
  report: string;
}

const places = process.argv.slice(2).map((place) => relative(repositoryRoot, resolve(place)));
/**
 * The character after the place must end a path segment: `server` covers `server/src/a.ts` but not
 * `server-tools/a.ts`.
 */
const isReported = (line: string): boolean =>
  places.length === 0 || places.some((place) => line.startsWith(place) && /^[/:\s]/.test(line.slice(place.length)));

/**
 * The checks run side by side, yet the outcomes keep this order whichever ends first.
 */
const outcomes = await Promise.all([
  types(),
  tool("lint", "oxlint", ["--type-aware"]),
  tool("format", "oxfmt", ["--check"]),
  graph(),
  borders(),
]);
for (const { name, report } of outcomes) console.log(report === "" ? `${name}: fine` : `${name}:\n${report}`);
process.exit(outcomes.some((outcome) => outcome.report !== "") ? 1 : 0);

async function types(): Promise<Outcome> {
  const { output } = await run("tsc", ["--noEmit", "--pretty", "false"]);
  // A new piece starts at each line that isn't indented, so the indented details of a fault are
  // kept or dropped with it.
  const starts = output.split(/^(?=\S)/m);
  // A fault of the configuration has no place.
  const faults = starts.filter((line) => isReported(line) || line.startsWith("error"));
  return { name: "types", report: faults.join("").trim() };
}

async function tool(name: string, program: string, args: string[]): Promise<Outcome> {
  // These programs narrow their work by themselves, so their output isn't filtered. It is shown
  // only on failure.
  const { output, failed } = await run(program, [...args, ...places]);
  return { name, report: failed ? output.trim() : "" };
}

async function graph(): Promise<Outcome> {
  return { name: "packages", report: packageGraphFaults(workspaces()).filter(isReported).join("\n") };
}

async function borders(): Promise<Outcome> {
  return { name: "features", report: featureBorderFaults(repositoryRoot).filter(isReported).join("\n") };
}

function run(program: string, args: string[]): Promise<{ output: string; failed: boolean }> {
  return new Promise((settle, fail) => {
    const child = spawn(join(repositoryRoot, "node_modules/.bin", program), args, { cwd: repositoryRoot });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));
    child.stderr.setEncoding("utf8").on("data", (text: string) => (output += text));
    child.on("error", fail);
    // `close` comes after both streams have ended, so no output is lost. A program killed by a
    // signal has the code null and counts as failed.
    child.on("close", (code) => {
      const failed = code !== 0;
      // A silent failure gets a text, since an empty report would pass for success. It begins with
      // "error", which also takes it through the filter in `types`.
      settle({ output: failed && output.trim() === "" ? `error: ${program} ended without a message` : output, failed });
    });
  });
}
