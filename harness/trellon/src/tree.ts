import type { ListenerRecord } from "./listeners.ts";
import type { Plugin, Runtime } from "./plugin.ts";
import type { AccessorOptions, ServiceChange } from "./reflect.ts";
import { ServiceStore } from "./service-store.ts";

/** What the contexts of one tree share. */
export class ContextTree {
  readonly services = new ServiceStore();
  readonly accessors = new Map<string, AccessorOptions>();
  /** Changes of services that wait to be announced. */
  readonly changes: ServiceChange[] = [];
  readonly runtimes = new Map<Plugin, Runtime>();
  /** A list is replaced when it changes, never changed: dispatches go on with the one they found. */
  readonly listeners = new Map<PropertyKey, readonly ListenerRecord[]>();
}
