import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { Context } from "@quorvane-ai/trellon";
import { ShellEnv, type ShellVariables } from "../src/index.ts";

test("commands learn what plugins contribute, as long as these live", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(ShellEnv);
  const contribute = async (variables: ShellVariables) => {
    const guest = root.plugin({
      name: "guest",
      inject: ["shellEnv"],
      apply: (ctx: Context) => void ctx.shellEnv.contribute("guest", () => variables),
    });
    await guest;
    return () => guest.dispose();
  };

  const withdraw = await contribute({ KIV_PORT: "80" });
  const own = { KIV_SHELL: "1", KIV_SESSION_ID: "s" };
  assert.deepEqual(await root.shellEnv.variablesFor({ id: "s" } as Agent), { ...own, KIV_PORT: "80" });
  await withdraw();
  assert.deepEqual(await root.shellEnv.variablesFor(), { KIV_SHELL: "1" });

  const refused: [object, string, RegExp][] = [
    [{ PATH: "/x" }, "SHELL_ENV_INVALID_KEY", /"guest" sets "PATH"/],
    [{ "KIV_A=B": "" }, "SHELL_ENV_INVALID_KEY", /"guest" sets "KIV_A=B"/],
    [{ KIV_A: 1 }, "SHELL_ENV_INVALID_VALUE", /"guest" sets KIV_A/],
    [{ KIV_SHELL: "2" }, "SHELL_ENV_DUPLICATE_KEY", /"guest" sets KIV_SHELL/],
  ];
  for (const [variables, code, message] of refused) {
    const withdrawFaulty = await contribute(variables as ShellVariables);
    await assert.rejects(root.shellEnv.variablesFor(), { name: "ShellEnvError", code, message });
    await withdrawFaulty();
  }
});
