/*
 * Turns the command line into serving, the demo or an import, and ends the process with 0 on
 * success or 1 on a usage or start error. `run` settles help first, then refuses what it doesn't
 * know, and starts work last, so that a mistyped command touches nothing.
 */
import { reportToStandardError } from "./assembly/report.ts";
import { serve } from "./program/serve.ts";
import { StartError } from "./program/start-error.ts";

const USAGE = `用法：plenvaro serve
      plenvaro demo
      plenvaro import [--force] 包

serve 启动 Plenvaro 服务。demo 在替身世界里试用它：不要密钥，不连外网，停下就全部清除。import 把备份或云端副本导入数据目录，见 docs/backups.md。
设置都是环境变量，见 docs/settings.md。
`;

// Not left to the event loop: what outlasted the stop's deadline may still hold it.
process.exit(await run(process.argv.slice(2)));

async function run(args: string[]): Promise<number> {
  const command = args.join(" ");
  if (/^(?:serve |demo |import )?(?:help|--help|-h)$/.test(command)) {
    process.stdout.write(USAGE);
    return 0;
  }
  // `--force` may stand before or after the package: `import --force a` and `import a --force`
  // both leave the verb `import` and the package `a`, with nothing extra.
  const [verb, pkg, ...extra] = args.filter((arg) => arg !== "--force");
  const isImport = verb === "import" && pkg !== undefined && extra.length === 0;
  if (command !== "serve" && command !== "demo" && !isImport) {
    process.stderr.write(USAGE);
    return 1;
  }
  try {
    if (isImport) {
      const { importPackage } = await import("./program/import-package.ts");
      await importPackage(process.env, pkg, args.includes("--force"));
    } else if (command === "demo") {
      const { runDemo } = await import("./demo/index.ts");
      await runDemo(process.env);
    } else await serve(process.env);
    return 0;
  } catch (error) {
    if (error instanceof StartError) process.stderr.write(`[plenvaro] ${error.message}\n`);
    else reportToStandardError(isImport ? "导入失败" : "启动失败", error);
    return 1;
  }
}
