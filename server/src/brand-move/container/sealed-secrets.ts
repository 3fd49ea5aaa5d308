/*
 * Seals a brand's credentials under a password and opens them again. Both ways go through withKey,
 * which derives the key from password and salt, lends it to one callback and then wipes it, and
 * both bind the data to the workspace id. The cost settings and lengths don't travel in the blob,
 * so changing one leaves earlier packages unopenable.
 */
import { randomBytes, scrypt } from "node:crypto";
import { IV_LENGTH, openBytes, sealBytes, TAG_LENGTH } from "@plenvaro/core";
import { z } from "zod";
import { BrandMigrationError } from "../migration-error.ts";

const KDF = { N: 2 ** 15, r: 8, p: 3 };
/**
 * scrypt needs about 128 * N * r bytes, here 32 MiB, and a little more for `p`. Node's default
 * limit of 32 MiB would refuse that.
 */
const MAXMEM = 64 * 1024 * 1024;
const SALT_LENGTH = 16;
const SHORTEST_PASSWORD = 6;

const Plain = z.object({
  records: z.array(z.object({ id: z.string(), fields: z.record(z.string(), z.string()) })).default([]),
});

export type CredentialRecord = z.infer<typeof Plain>["records"][number];

export function assertPassword(password: string): void {
  if (password.length < SHORTEST_PASSWORD) throw new BrandMigrationError("invalid_input", "导出密码至少 6 位");
}

/** Salt, nonce, tag and ciphertext. It opens only for this brand. */
export async function sealSecrets(
  records: CredentialRecord[],
  password: string,
  workspace_id: string,
): Promise<Buffer> {
  assertPassword(password);
  const salt = randomBytes(SALT_LENGTH);
  const plain = Buffer.from(JSON.stringify({ records }));
  return Buffer.concat([salt, await withKey(password, salt, (key) => sealBytes(key, bindingOf(workspace_id), plain))]);
}

export async function openSecrets(blob: Buffer, password: string, workspace_id: string): Promise<CredentialRecord[]> {
  // `subarray` doesn't complain about a short blob, so the length is checked before the salt is
  // cut off.
  if (blob.length < SALT_LENGTH + IV_LENGTH + TAG_LENGTH) throw new BrandMigrationError("corrupt", "密钥部分损坏");
  const [salt, sealed] = [blob.subarray(0, SALT_LENGTH), blob.subarray(SALT_LENGTH)];
  const plain = await withKey(password, salt, (key) => openBytes(key, bindingOf(workspace_id), sealed));
  try {
    return Plain.parse(JSON.parse(plain?.toString() ?? "")).records;
  } catch {
    // Without a cause: the parser's message would quote a credential.
    throw new BrandMigrationError("wrong_password", "密码不对（或包被改过）");
  }
}

function bindingOf(workspace_id: string): string {
  return `plenvaro brand secrets ${workspace_id}`;
}

async function withKey<Result>(password: string, salt: Buffer, use: (key: Buffer) => Result): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  // Two systems may spell one typed password in different code points.
  scrypt(password.normalize(), salt, 32, { ...KDF, maxmem: MAXMEM }, (error, key) =>
    error ? reject(error) : resolve(key),
  );
  const key = await promise;
  try {
    // `use` has to be done when it returns: a promise would still need the key after the wipe
    // below.
    return use(key);
  } finally {
    key.fill(0);
  }
}
