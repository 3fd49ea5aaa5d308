/*
 * Sets and reads extended attributes by calling the C library through koffi, and builds an
 * access-control list in the binary form that such an attribute holds.
 */
import koffi from "koffi";

/** False where the file system doesn't take the extended attribute. */
export function setAttribute(path: string, name: string, value: Buffer): boolean {
  const setxattr = koffi.load(null).func("int setxattr(str path, str name, void *value, size_t size, int flags)");
  return setxattr(path, name, value, value.length, 0) === 0;
}

export function attributeOf(path: string, name: string): Buffer | undefined {
  const getxattr = koffi.load(null).func("long getxattr(str path, str name, void *value, size_t size)");
  // A value of more than 1024 bytes makes the call fail, and so looks like a missing attribute.
  const value = Buffer.alloc(1024);
  const length = getxattr(path, name, value, value.length) as number;
  return length < 0 ? undefined : value.subarray(0, length);
}

/** "user::rw- user:<uid>:rw- group::--- mask::rw- other::---" as Linux stores it. */
export function accessControlList(uid: number): Buffer {
  // Tag 0x02 with rights 6 gives 0x0006_0002. Entries that name no user carry the id with all bits
  // set.
  const entry = (tag: number, rights: number, id = 0xffff_ffff): number[] => [tag | (rights << 16), id];
  const version = 2;
  const entries = [entry(0x01, 6), entry(0x02, 6, uid), entry(0x04, 0), entry(0x10, 6), entry(0x20, 0)];
  return Buffer.from(Uint32Array.of(version, ...entries.flat()).buffer);
}
