import { Context, Service } from "@quorvane-ai/trellon";
import { currentInvocation, type RemoteInvocation } from "./invocation.ts";
import { assertName } from "./names.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    /** The remote call that the code runs in, if any. */
    invocation: RemoteInvocation | undefined;
  }
}

/** Ties a service to its wire namespace. The gateway serves a service only with a binding that names it. */
export interface RendixBinding {
  readonly service: object;
  readonly serviceKey: string;
  readonly namespace: string;
}

export interface RendixBindingOptions {
  /** The service key when absent. */
  readonly namespace?: string;
}

export function bindRendixRemote(
  service: object,
  serviceKey: string,
  options: RendixBindingOptions = {},
): RendixBinding {
  const namespace = options.namespace ?? serviceKey;
  assertName("service key", serviceKey);
  assertName("namespace", namespace);
  const { ctx } = service as { ctx?: unknown };
  if (Context.is(ctx)) offerInvocation(ctx.root);
  return Object.freeze({ service, serviceKey, namespace });
}

/** The root owns the accessor, so that it outlives the services that come and go. */
function offerInvocation(root: Context): void {
  if (!root.reflect.props.has("invocation")) root.accessor("invocation", { get: currentInvocation });
}

/** A service whose marked methods can be called remotely. */
export abstract class RendixRemoteService extends Service {
  readonly rendixRemote: RendixBinding;

  constructor(ctx: Context, serviceKey: string, options: RendixBindingOptions = {}) {
    super(ctx, serviceKey);
    this.rendixRemote = bindRendixRemote(this, serviceKey, options);
  }
}
