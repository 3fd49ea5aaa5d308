/*
 * Makes TLS keys and certificates by running `openssl`, which must be on the PATH.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** "implicit": TLS from the first byte. */
export type TlsMode = "implicit" | "starttls";

export interface TestTls {
  mode: TlsMode;
  key: string;
  cert: string;
}

/** A new key, and a self-signed certificate for 127.0.0.1. */
export async function createTestTls(mode: TlsMode): Promise<TestTls> {
  // With `-keyout -` and no `-out`, key and certificate both go to stdout, so no file is left
  // behind. `-nodes` avoids a passphrase prompt.
  const request = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout - -subj /CN=mail-world";
  const { stdout } = await promisify(execFile)("openssl", [
    ...request.split(" "),
    "-addext",
    "subjectAltName=IP:127.0.0.1",
  ]);
  // The key is printed first, so the certificate's marker ends it.
  const certAt = stdout.indexOf("-----BEGIN CERTIFICATE");
  return { mode, key: stdout.slice(0, certAt), cert: stdout.slice(certAt) };
}
