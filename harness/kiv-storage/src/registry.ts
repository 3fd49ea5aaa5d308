import { StorageError } from "./storage-error.ts";

/** Parts of the storage service by name. */
export class Registry<T> {
  private readonly entries = new Map<string, { readonly value: T }>();
  private readonly what: string;

  /** `what` the registry holds, as error messages call it. */
  constructor(what: string) {
    this.what = what;
  }

  /** Returns the function that removes this very registration. */
  register(name: string, value: T): () => void {
    if (this.entries.has(name)) throw new StorageError("name-taken", `${this.what} '${name}' is already registered`);
    const entry = { value };
    this.entries.set(name, entry);
    return () => {
      if (this.entries.get(name) === entry) this.entries.delete(name);
    };
  }

  get(name: string): T {
    const entry = this.entries.get(name);
    if (entry === undefined) throw new StorageError("unknown-name", `${this.what} '${name}' isn't registered`);
    return entry.value;
  }
}
