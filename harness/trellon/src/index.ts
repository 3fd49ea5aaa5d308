// Packages add members to `Context` and `Events` by merging: that reaches declarations through `export *` alone.
export { Context } from "./context.ts";
export { type DispatchMode, type Events, EventsService, type ListenerOptions } from "./events.ts";
export { type Application, emitPluginDisposed, Fiber, type UpdateHook } from "./fiber.ts";
export { ValidationError, resolveConfig, type ConfigSchema } from "./config.ts";
export { DisposableList } from "./disposable-list.ts";
export type { Disposer, EffectResult } from "./effect-result.ts";
export { FiberState, fiberStateName } from "./fiber-state.ts";
export { composeError, type RegistrationTrace } from "./failure-trace.ts";
export type { Isolation } from "./isolation.ts";
export type { Listener } from "./listeners.ts";
export type { Logger } from "./logger.ts";
export type { Inject, Plugin, PluginClass, PluginFunction, PluginModule, Runtime } from "./plugin.ts";
export type { AccessorOptions, Declaration, NotifyFilter, ReflectService } from "./reflect.ts";
export type { Registry } from "./registry.ts";
export { Service } from "./service.ts";
export type { ProvideOptions, ServiceRecord, ServiceStore } from "./service-store.ts";
export { TrellonError, type TrellonErrorCode } from "./trellon-error.ts";
export { originalOf } from "./view.ts";
