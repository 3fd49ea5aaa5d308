// Prints a line for each measure: name, ratio, limit. Names of files in measures/ narrow the run to those.
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { ratioOf, type Measure } from "./measure.ts";

const directory = join(import.meta.dirname, "measures");
const [first, ...rest] = process.argv.slice(2);

if (first === "--file") await measureFile(rest[0] ?? "");
else measureAll([first, ...rest].filter((name) => name !== undefined));

/** Each file runs in a process of its own, so that none is slowed by what another left behind. */
function measureAll(names: string[]): void {
  const files = readdirSync(directory).filter((file) => names.length === 0 || names.includes(basename(file, ".ts")));
  const failed = files.filter(
    (file) =>
      spawnSync(process.execPath, ["--expose-gc", import.meta.filename, "--file", file], { stdio: "inherit" })
        .status !== 0,
  );
  process.exitCode = files.length === 0 || failed.length > 0 ? 1 : 0;
}

async function measureFile(file: string): Promise<void> {
  const { measures } = (await import(join(directory, file))) as { measures: Measure[] };
  for (const measure of measures) {
    const { name, limit } = measure;
    const race = await measure.prepare();
    const ratio = await ratioOf(race);
    await race.end?.();
    const isGood = ratio <= limit;
    const verdict = isGood ? "" : "  too slow";
    console.log(`${name.padEnd(76)} ${ratio.toFixed(2).padStart(5)} × (limit ${limit})${verdict}`);
    if (!isGood) process.exitCode = 1;
  }
}
