/*
 * Compares the start of a server that has the connector runtime installed with the start of one
 * that hasn't. Both computers have been started and stopped once beforehand, so neither side times
 * a first start.
 */
import type { ConnectorRuntimeView } from "@plenvaro/api/routes/upkeep/connector-runtime";
import { Computer, dataOf, type Program, type Scope, until } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const PATH = "/v1/connector-runtime";

export const measures: Measure[] = [
  {
    name: "the server's start with the connector runtime installed, against one without",
    limit: 1.2,
    prepare: scoped(async (scope) => {
      const without = new Computer(scope);
      await stop(await without.serve());
      const installed = await withRuntime(scope);
      return { floor: () => startOnce(without), work: () => startOnce(installed) };
    }),
  },
];

async function startOnce(computer: Computer): Promise<void> {
  const program = await computer.serve();
  // The start counts as done once health has answered. The kill is timed as well, on both sides
  // alike.
  await program.stranger.get("/v1/health");
  await program.process.kill();
}

async function withRuntime(scope: Scope): Promise<Computer> {
  const computer = new Computer(scope);
  const program = await computer.serve();
  const owner = await program.signIn();
  await dataOf(owner.post(`${PATH}/install`));
  // Installing goes on after the request is answered, so the server may be stopped only when the
  // status says ready.
  await until(async () => (await dataOf(owner.get<ConnectorRuntimeView>(PATH))).status === "ready");
  await stop(program);
  return computer;
}

async function stop({ process }: Program): Promise<void> {
  await process.kill("SIGTERM");
}
