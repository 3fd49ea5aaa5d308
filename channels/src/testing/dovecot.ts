import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { chmod, chown, mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import type { TestTls } from "./test-tls.ts";

const run = promisify(execFile);
const DOVECOT = "/usr/sbin/dovecot";
const DOVEADM = "/usr/bin/doveadm";
const NOBODY = 65534;
const START_TIMEOUT_MS = 60_000;
const PORT_ATTEMPTS = 5;

/** For a test's `skip` option: false where Dovecot is installed, else the reason. */
export const dovecotMissing: string | false =
  existsSync(DOVECOT) && existsSync("/usr/lib/dovecot/imap") ? false : "Dovecot (dovecot-imapd) is not installed";

/** Every user name is a mailbox, with a password of its own. */
export const passwordOf = (user: string): string => `secret-of-${user}`;

export interface Dovecot {
  port: number;
  maildirOf(user: string): string;
  doveadm(...args: string[]): Promise<string>;
  stop(): Promise<void>;
}

/**
 * Runs the server until its input is closed, and then removes its directory. The input also closes when the test process is
 * killed, which no handler in that process would live to see.
 */
const GUARD = `
  exec 3<&0
  "$1" -F -c "$2/dovecot.conf" & server=$!
  { read -r _ <&3; kill "$server"; } &
  wait "$server"
  # Its helpers would go on serving their clients for half a minute.
  trap "" TERM PIPE
  kill 0
  rm -rf "$2" || { sleep 2; rm -rf "$2"; }`;

/** A private IMAP server on loopback, which shares no file, socket or port with any other. */
export async function startDovecot(tls?: TestTls): Promise<Dovecot> {
  const accounts = await systemAccounts();
  // Another process may take the free port before Dovecot binds it.
  for (let attempt = 1; ; attempt++) {
    try {
      return await launch(await freePort(), accounts, tls);
    } catch (error) {
      if (attempt === PORT_ATTEMPTS) throw error;
    }
  }
}

async function launch(port: number, accounts: SystemAccounts, tls: TestTls | undefined): Promise<Dovecot> {
  const home = await createHome(port, accounts, tls);
  // In a process group of its own, the guard outlives a signal to the whole test run.
  const guard = spawn("/bin/sh", ["-c", GUARD, "guard", DOVECOT, home], {
    stdio: ["pipe", "ignore", "pipe"],
    env: { PATH: "/usr/bin:/bin" },
    detached: true,
  });
  const exited = once(guard, "exit");
  let complaints = "";
  guard.stderr.on("data", (chunk: Buffer) => (complaints += chunk.toString()));

  const stop = async (): Promise<void> => {
    guard.stdin.destroy();
    await exited;
    guard.stderr.destroy();
  };

  // The log's first line follows the binding of the port, so it is this server that answers there.
  const deadline = Date.now() + START_TIMEOUT_MS;
  while (!(await readFile(join(home, "log"), "utf8").catch(() => "")).includes("starting up")) {
    if (guard.exitCode !== null || Date.now() > deadline) {
      await stop();
      throw new Error(`Dovecot did not start: ${complaints}`);
    }
    await sleep(10);
  }

  return {
    port,
    maildirOf: (user) => join(home, "mail", user, "Maildir"),
    doveadm: async (...args) => (await run(DOVEADM, ["-c", join(home, "dovecot.conf"), ...args], { env: {} })).stdout,
    stop,
  };
}

async function createHome(port: number, accounts: SystemAccounts, tls: TestTls | undefined): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), "mail-world-"));
  // Started by root, the server's processes drop to other users, who must get in.
  await chmod(home, 0o755);
  await mkdir(join(home, "mail"));
  await chown(join(home, "mail"), accounts.uid, accounts.gid);
  if (tls) await writeFile(join(home, "tls.pem"), tls.key + tls.cert);
  await writeFile(join(home, "dovecot.conf"), configuration(home, port, accounts, tls));
  return home;
}

interface SystemAccounts {
  internal: string;
  login: string;
  group: string;
  /** The owner of the mail, who Dovecot insists is not root. */
  uid: number;
  gid: number;
}

async function systemAccounts(): Promise<SystemAccounts> {
  const { uid, gid, username } = userInfo();
  if (uid === 0) return { internal: "dovecot", login: "dovenull", group: "dovecot", uid: NOBODY, gid: NOBODY };
  return { internal: username, login: username, group: (await run("id", ["-gn"])).stdout.trim(), uid, gid };
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}

function configuration(home: string, port: number, accounts: SystemAccounts, tls: TestTls | undefined): string {
  const specialUse = ["Sent", "Drafts", "Junk", "Trash", "Archive"].map(
    (name) => `  mailbox ${name} {\n    auto = create\n    special_use = \\${name}\n  }`,
  );
  return `
base_dir = ${home}/run
state_dir = ${home}/state
log_path = ${home}/log
protocols = imap
listen = 127.0.0.1
${tls ? `ssl = yes\nssl_cert = <${home}/tls.pem\nssl_key = <${home}/tls.pem` : "ssl = no"}
disable_plaintext_auth = no
auth_mechanisms = plain login
auth_failure_delay = 0
default_internal_user = ${accounts.internal}
default_internal_group = ${accounts.group}
default_login_user = ${accounts.login}
first_valid_uid = 1
mail_location = maildir:~/Maildir
mail_fsync = never
mail_max_userip_connections = 0
passdb {
  driver = static
  args = password=${passwordOf("%u")}
}
userdb {
  driver = static
  args = uid=${accounts.uid} gid=${accounts.gid} home=${home}/mail/%u
}
namespace inbox {
  inbox = yes
  separator = /
${specialUse.join("\n")}
}
service imap-login {
  chroot =
  service_count = 0
  inet_listener imap {
    port = ${port}
    ssl = ${tls?.mode === "implicit" ? "yes" : "no"}
  }
  inet_listener imaps {
    port = 0
  }
}
service anvil {
  chroot =
  # No growing delay after a wrong password: all tests come from one address.
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service stats {
  unix_listener stats-writer {
    mode = 0666
  }
}
`;
}
