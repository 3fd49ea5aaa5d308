import { AsyncLocalStorage } from "node:async_hooks";
import { SqlDriverError } from "./sql-error.ts";

interface Scope {
  driver: object;
  ended: boolean;
}

/** The asynchronous transactions that the running code was started in. */
const scopes = new AsyncLocalStorage<readonly Scope[]>();

export async function runInTransaction<T>(driver: object, fn: () => Promise<T>): Promise<T> {
  const scope: Scope = { driver, ended: false };
  try {
    return await scopes.run([...(scopes.getStore() ?? []), scope], fn);
  } finally {
    scope.ended = true;
  }
}

/** A transaction that used its driver would wait for itself, or write what its end doesn't take back. */
export function assertOutsideTransaction(driver: object): void {
  if (!scopes.getStore()?.some((scope) => scope.driver === driver && !scope.ended)) return;
  throw new SqlDriverError("Inside a transaction, statements go through the executor it was given.", "conflict");
}
