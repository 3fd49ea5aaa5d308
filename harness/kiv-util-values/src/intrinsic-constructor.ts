const sourceOf = (constructor: unknown): string => Function.prototype.toString.call(constructor);
const builtIns = { Array: sourceOf(Array), Object: sourceOf(Object) };

/**
 * Whether a prototype is the built-in one of some script context. Values from another context (a `vm` sandbox, a frame)
 * have that context's own `Object.prototype` and `Array.prototype`, which are equal to ours in everything but identity.
 */
export function hasIntrinsicConstructor(prototype: object, name: "Array" | "Object"): boolean {
  try {
    const constructor: unknown = Object.getOwnPropertyDescriptor(prototype, "constructor")?.value;
    return (
      typeof constructor === "function" &&
      constructor.name === name &&
      constructor.prototype === prototype &&
      sourceOf(constructor) === builtIns[name]
    );
  } catch {
    // A proxy or an accessor that throws: nothing built-in does.
    return false;
  }
}
