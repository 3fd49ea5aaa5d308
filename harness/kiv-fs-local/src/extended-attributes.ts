import { getSystemErrorMessage, getSystemErrorName } from "node:util";
import { loadKoffi } from "./koffi.ts";

/** Linux stores a file's access control list as an extended attribute in this namespace. */
const ACL_NAMESPACE = "system.";
const POSIX_ACL = "system.posix_acl_access";
/** They hold for the old content alone: capabilities, which any write clears, and integrity signatures. */
const BOUND_TO_CONTENT = new Set(["security.capability", "security.ima", "security.evm"]);
/** The attribute has gone meanwhile, or this user or this file system can't have it. */
const UNAVAILABLE = ["ENODATA", "EACCES", "EPERM", "ENOTSUP"];
/** The kernel's limit for one value, and for the list of names. */
const MAX_BYTES = 64 * 1024;

interface AttributeCalls {
  list: (path: string, names: Buffer, size: number) => number;
  get: (path: string, name: Buffer, value: Buffer, size: number) => number;
  set: (descriptor: number, name: Buffer, value: Buffer, size: number, flags: number) => number;
  remove: (descriptor: number, name: string) => number;
}

/**
 * Gives an open file the extended attributes of another on Linux. Its access control list becomes exactly the other's, or
 * this fails; other attributes are copied as far as this user may.
 */
export function copyExtendedAttributes(from: string, descriptor: number): void {
  const { remove } = systemCalls();
  // A new file inherits the default list of its directory, which may let in users whom the old file kept out.
  tolerating(["ENODATA", "ENOTSUP"], () => checked("fremovexattr", remove(descriptor, POSIX_ACL)));
  const names = attributeNames(from).filter((name) => !BOUND_TO_CONTENT.has(name));
  const isAcl = (name: string): boolean => name.startsWith(ACL_NAMESPACE);
  for (const name of names) if (!isAcl(name)) tolerating(UNAVAILABLE, () => copyAttribute(from, descriptor, name));
  // Last: the list sets the mode as well, and may take away the right to write the others.
  for (const name of names.filter(isAcl)) copyAttribute(from, descriptor, name);
}

/** Names are bytes in no fixed encoding, and Latin-1 keeps each as it is. */
function attributeNames(path: string): string[] {
  const names = Buffer.allocUnsafe(MAX_BYTES);
  const length = tolerating(["ENOTSUP"], () => checked("llistxattr", systemCalls().list(path, names, names.length)));
  return names
    .toString("latin1", 0, length ?? 0)
    .split("\0")
    .slice(0, -1);
}

function copyAttribute(from: string, descriptor: number, name: string): void {
  const { get, set } = systemCalls();
  const rawName = Buffer.from(`${name}\0`, "latin1");
  const value = Buffer.allocUnsafe(MAX_BYTES);
  const length = checked(`lgetxattr ${name}`, get(from, rawName, value, value.length));
  checked(`fsetxattr ${name}`, set(descriptor, rawName, value, length, 0));
}

function tolerating<Result>(codes: readonly string[], call: () => Result): Result | undefined {
  try {
    return call();
  } catch (error) {
    if (codes.includes(String((error as NodeJS.ErrnoException).code))) return undefined;
    throw error;
  }
}

function checked(syscall: string, result: number): number {
  if (result >= 0) return result;
  const errno = -loadKoffi().errno();
  const code = getSystemErrorName(errno);
  throw Object.assign(new Error(`${code}: ${getSystemErrorMessage(errno)}, ${syscall}`), { code, errno, syscall });
}

let bound: AttributeCalls | undefined;

function systemCalls(): AttributeCalls {
  if (bound) return bound;
  const library = loadKoffi().load(null);
  bound = {
    list: library.func("long llistxattr(str path, void *names, size_t size)"),
    get: library.func("long lgetxattr(str path, void *name, void *value, size_t size)"),
    set: library.func("int fsetxattr(int descriptor, void *name, void *value, size_t size, int flags)"),
    remove: library.func("int fremovexattr(int descriptor, str name)"),
  };
  return bound;
}
