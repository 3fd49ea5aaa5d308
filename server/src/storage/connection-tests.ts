/*
 * Tries out a Postgres address or a blob bucket with one small read, and turns failures into short
 * reasons that an owner can act on. Each test catches its own errors and answers with `ok: false`
 * and a reason, so a caller needs no catch. The two translators of errors are exported as well,
 * because a failed move explains itself with the same wording.
 */
import type { ConnectionTest, StorageForm } from "@plenvaro/api/routes/upkeep/storage";
import { cutText } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import { openPostgresDriver } from "@plenvaro/core/sql";
import { messageOf } from "@quorvane-ai/kiv-error";
import { openBucket } from "./backends/target.ts";
import { POSTGRES_URL } from "./files.ts";

type Causes = readonly [pattern: RegExp, reason: string][];

const CONNECT_SECONDS = 8;
const LONGEST_REASON = 200;

/**
 * The first pattern that matches wins, so a more specific cause belongs above a broader one. The
 * last entry is broad: the bare word SSL anywhere in a message is enough for it.
 */
const POSTGRES_CAUSES: Causes = [
  [/password authentication failed|no password supplied/i, "用户名或密码不对"],
  [/database.*does not exist/i, "这个库名在服务器上不存在"],
  [/ENOTFOUND|EAI_AGAIN/i, "这个主机名解析不了，检查地址有没有写错"],
  [/ECONNREFUSED/i, "连不上：端口不通，或者数据库没允许这台机器连进来"],
  [/timeout/i, "连接超时：多半是防火墙 / 白名单没放行这台机器的出口 IP"],
  [/no pg_hba\.conf entry|SSL/i, "服务器要求 TLS，或者没允许这个来源连接"],
];

/** A status is a number of its own: the 403 in a port such as 40312 says nothing about the login. */
const BUCKET_CAUSES: Causes = [
  [/(?<![\d:.])403(?!\d)/, "access key 没有这个桶的权限"],
  [/(?<![\d:.])404(?!\d)|NoSuchBucket/, "这个桶不存在"],
  [/ENOTFOUND|EAI_AGAIN/, "endpoint 解析不了"],
  [/ECONNREFUSED/, "endpoint 连不上"],
];

export async function testPostgres(url: string): Promise<ConnectionTest> {
  if (!POSTGRES_URL.test(url)) return { ok: false, reason: "这不是一个 Postgres 连接串（要以 postgres:// 开头）" };
  try {
    const driver = await openPostgresDriver({ url, max: 1, connectTimeout: CONNECT_SECONDS });
    const asking = driver.prepare<{ v: string }>("SELECT version() AS v").get();
    // Closes the connection whether the query answered or failed, and waits for that before the
    // result is used.
    const answer = await asking.finally(() => driver.close());
    // Keeps what stands before the first comma: "PostgreSQL 16.2 on x86_64-pc-linux-gnu, compiled
    // by gcc" becomes "PostgreSQL 16.2 on x86_64-pc-linux-gnu". No row gives an empty detail.
    return { ok: true, detail: answer?.v.split(",", 1)[0] ?? "" };
  } catch (error) {
    return { ok: false, reason: humanPgError(error) };
  }
}

export async function testBlobs(url: string, input: StorageForm, clock: Clock): Promise<ConnectionTest> {
  try {
    // Listing needs the endpoint, the login and the bucket to be right, yet writes nothing.
    // Success therefore shows that the login may list, not that it may write.
    const objects = await openBucket(url, input, { clock }).list("");
    return { ok: true, detail: `桶里现在有 ${objects.length} 个对象` };
  } catch (error) {
    return { ok: false, reason: humanBucketError(error) };
  }
}

export function humanPgError(error: unknown): string {
  return likelyCause(POSTGRES_CAUSES, messageOf(error));
}

export function humanBucketError(error: unknown): string {
  return likelyCause(BUCKET_CAUSES, messageOf(error));
}

function likelyCause(causes: Causes, message: string): string {
  // A message that fits no pattern is passed on itself, cut by `LONGEST_REASON`, so an unfamiliar
  // failure still says something.
  return causes.find(([pattern]) => pattern.test(message))?.[1] ?? cutText(message, LONGEST_REASON);
}
