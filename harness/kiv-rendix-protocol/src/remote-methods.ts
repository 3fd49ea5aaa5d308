import type { RemoteMark, ResourceReaders } from "./marker.ts";

/** A marked method of a class. */
export interface RemoteMethod extends RemoteMark {
  readonly method: string;
}

/** What a class offers remotely. It is replaced, never changed. */
export interface RemoteMethodDescriptor {
  readonly version: 1;
  readonly methods: readonly RemoteMethod[];
}

/** Shared by all copies of this package. Subclasses inherit it as they inherit the methods. */
const descriptorKey = Symbol.for("kiv.rendix.remote-methods");
type DescribedClass = { [descriptorKey]?: RemoteMethodDescriptor };

type MethodNames<Instance> = {
  [Key in keyof Instance]: Instance[Key] extends (...args: never[]) => unknown ? Key : never;
}[keyof Instance];

/** Declares methods of a class as remote endpoints. It belongs in a static block of the class. */
export function markRemote<Instance extends object>(
  owner: abstract new (...args: never[]) => Instance,
  marks: { readonly [Method in MethodNames<Instance>]?: RemoteMark },
): void {
  for (const method of Reflect.ownKeys(marks)) {
    if (typeof method !== "string" || typeof Reflect.get(owner.prototype, method) !== "function") {
      throw new TypeError("rendix-protocol: Remote decorators require a public instance method with a string name");
    }
    const mark = Reflect.get(marks, method) as RemoteMark | undefined;
    if (mark !== undefined) record(owner, method, mark);
  }
}

/** The remote methods of a service's class and its base classes, in the order in which they were marked. */
export function remoteMethodsOf(service: object): readonly RemoteMethod[] {
  return (service.constructor as DescribedClass)[descriptorKey]?.methods ?? [];
}

function record(owner: abstract new (...args: never[]) => object, method: string, mark: RemoteMark): void {
  const { exportName, ...rest } = mark;
  const marked = Object.freeze({
    method,
    ...(exportName !== method && exportName !== undefined && { exportName }),
    ...rest,
  });
  const methods = (owner as DescribedClass)[descriptorKey]?.methods ?? [];
  const earlier = methods.find((entry) => entry.method === method);
  if (earlier !== undefined) {
    if (isSameMark(earlier, marked)) return;
    throw new Error(`rendix-protocol: Remote method "${method}" has conflicting invocation markers`);
  }
  const descriptor = Object.freeze({ version: 1, methods: Object.freeze([...methods, marked]) });
  Object.defineProperty(owner, descriptorKey, { value: descriptor, configurable: true });
}

function isSameMark(a: RemoteMark, b: RemoteMark): boolean {
  return (
    a.exportName === b.exportName &&
    a.mode === b.mode &&
    contextOf(a) === contextOf(b) &&
    haveSameReaders(a.resources ?? {}, b.resources ?? {})
  );
}

function contextOf({ invocation }: RemoteMark): string | undefined {
  return invocation.kind === "context" ? invocation.context : undefined;
}

function haveSameReaders(a: ResourceReaders, b: ResourceReaders): boolean {
  const kinds = Object.keys(a);
  return kinds.length === Object.keys(b).length && kinds.every((kind) => a[kind] === b[kind]);
}
