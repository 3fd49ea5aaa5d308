import { reportToStandardError } from "./assembly/report.ts";
import { serve } from "./program/serve.ts";
import { StartError } from "./program/start-error.ts";

const USAGE = `用法：plenvaro serve

启动 Plenvaro 服务。设置都是环境变量，见 docs/settings.md。
`;

// Not left to the event loop: what outlasted the stop's deadline may still hold it.
process.exit(await run(process.argv.slice(2).join(" ")));

async function run(command: string): Promise<number> {
  if (/^(?:serve )?(?:help|--help|-h)$/.test(command)) {
    process.stdout.write(USAGE);
    return 0;
  }
  if (command !== "serve") {
    process.stderr.write(USAGE);
    return 1;
  }
  try {
    await serve(process.env);
    return 0;
  } catch (error) {
    if (error instanceof StartError) process.stderr.write(`[plenvaro] ${error.message}\n`);
    else reportToStandardError("启动失败", error);
    return 1;
  }
}
