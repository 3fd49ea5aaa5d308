/** The isolation keys that belong to one context tree: one for each service name, one for each label. */
class RootKeys {
  private readonly byName = new Map<string, symbol>();
  private readonly byLabel = new Map<string, symbol>();

  ofName(name: string): symbol {
    return keyOf(this.byName, name);
  }

  ofLabel(label: string): symbol {
    return keyOf(this.byLabel, label);
  }
}

/** Which isolation key a context uses for each service name. Contexts with the same key see the same service. */
export class Isolation {
  private readonly rootKeys: RootKeys;
  private readonly rebound: ReadonlyMap<string, symbol>;

  constructor(rootKeys = new RootKeys(), rebound: ReadonlyMap<string, symbol> = new Map()) {
    this.rootKeys = rootKeys;
    this.rebound = rebound;
  }

  get(name: string): symbol {
    return this.rebound.get(name) ?? this.rootKeys.ofName(name);
  }

  /** A text is a label, shared in the whole tree; a symbol is the key itself; without either, the key is a fresh one. */
  rebind(name: string, label: string | symbol = Symbol(name)): Isolation {
    const key = typeof label === "symbol" ? label : this.rootKeys.ofLabel(label);
    return new Isolation(this.rootKeys, new Map([...this.rebound, [name, key]]));
  }
}

function keyOf(keys: Map<string, symbol>, text: string): symbol {
  const known = keys.get(text);
  if (known) return known;
  const key = Symbol(text);
  keys.set(text, key);
  return key;
}
