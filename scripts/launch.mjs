// The first command of a fresh clone. It runs on whatever Node a machine has, so it is plain JavaScript and uses no
// dependency; what it starts runs on the pinned runtime.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { constants } from "node:os";
import { dirname, join } from "node:path";
import { isatty } from "node:tty";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const runtime = join(root, "node_modules", "node", "bin", process.platform === "win32" ? "node.exe" : "node");
/** The runtime's arguments for each program. The server's are those that the file `plenvaro` gives. */
const programs = {
  plenvaro: ["--require", join(root, "server/src/program/compile-cache.js"), join(root, "server/src/main.ts")],
  test: [join(root, "scripts/test.ts")],
  check: [join(root, "scripts/check.ts")],
  bench: [join(root, "bench/src/main.ts")],
};

const [program, ...args] = process.argv.slice(2);
// The peers that tests bring are heavy, and nothing that only runs the system needs them.
const needsDevelopment = program !== "plenvaro" && program !== "install";
if (!isInstalled()) install();
if (program !== "install") run(program, args);

/** npm notes what it installed in a lock file of its own: the two agree unless something is missing or outdated. */
function isInstalled() {
  const installedFile = join(root, "node_modules", ".package-lock.json");
  if (!existsSync(runtime) || !existsSync(installedFile)) return false;
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  const installed = JSON.parse(readFileSync(installedFile, "utf8")).packages;
  return Object.entries(wanted).every(
    ([path, { version, link, optional, dev, devOptional }]) =>
      !path.startsWith("node_modules/") ||
      optional ||
      ((dev || devOptional) && !needsDevelopment) ||
      (link ? existsSync(join(root, path)) : installed[path]?.version === version),
  );
}

function install() {
  process.stderr.write("Installing dependencies …\n");
  const scope = needsDevelopment ? "--include=dev" : "--omit=dev";
  // Its warnings are about the machine's Node, on which nothing but this file runs.
  const result = spawnSync("npm", ["ci", scope, "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    // Standard output belongs to the program that was asked for.
    stdio: ["ignore", 2, 2],
    shell: process.platform === "win32",
  });
  if (result.status !== 0) {
    process.stderr.write("The dependencies could not be installed: see npm's messages above.\n");
    process.exit(1);
  }
}

function run(name, programArgs) {
  // SIGUSR1 would open the runtime's debugger to whoever may signal the process.
  const child = spawn(runtime, ["--disable-sigusr1", ...programs[name], ...programArgs], { stdio: "inherit" });
  // A process manager signals only this process. A terminal's Ctrl+C, or its end, reaches the program by itself, and
  // passing it on would make it two: the program would end at once instead of in order.
  const isInTerminal = [0, 1, 2].some((descriptor) => isatty(descriptor));
  for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => isInTerminal || child.kill(signal));
  process.on("SIGTERM", () => child.kill("SIGTERM"));
  // This process was started without the flag. With a listener, the signal opens no debugger here either.
  process.on("SIGUSR1", () => {});
  if (process.env.npm_lifecycle_event) stopWithParent(child);
  child.on("exit", (code, signal) => process.exit(code ?? 128 + constants.signals[signal]));
}

/** npm passes a signal only to the shell that it runs a script in, which dies of it and would leave the program running. */
function stopWithParent(child) {
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    child.kill("SIGTERM");
  }, 250);
}
