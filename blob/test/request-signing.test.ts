import assert from "node:assert/strict";
import { test } from "node:test";
import { presignUrl, signRequest } from "../src/index.ts";

// The examples that were published with the signature's definition.
const credentials = {
  accessKeyId: "AKIAIOSFODNN7EXAMPLE",
  secretAccessKey: "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY",
};
const common = { region: "us-east-1", credentials, now: "2013-05-24T00:00:00.000Z" };
const host = "https://examplebucket.s3.amazonaws.com";

test("requests get the published signatures", () => {
  const cases: { method: string; path: string; headers?: Record<string, string>; body?: string; signature: string }[] =
    [
      {
        method: "GET",
        path: "/test.txt",
        headers: { Range: "bytes=0-9" },
        signature: "f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41",
      },
      {
        method: "PUT",
        path: "/test$file.text",
        headers: { date: "Fri, 24 May 2013 00:00:00 GMT", "x-amz-storage-class": "REDUCED_REDUNDANCY" },
        body: "Welcome to Amazon S3.",
        signature: "98ad721746da40c64f1a55b78f14c238d841ea1380cd77a1b5971af0ece108bd",
      },
      {
        method: "GET",
        path: "/?lifecycle",
        signature: "fea454ca298b7da1c68078a5d1bdbfbbe0d65c699e0f91ac7a200a0136783543",
      },
      {
        method: "GET",
        path: "/?prefix=J&max-keys=2",
        signature: "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7",
      },
    ];
  for (const { method, path, headers, body = "", signature } of cases) {
    const signed = signRequest({ ...common, method, url: new URL(path, host), headers, body: Buffer.from(body) });
    assert.match(signed.authorization ?? "", new RegExp(`Signature=${signature}$`), `${method} ${path}`);
  }
});

test("a link gets the published signature", () => {
  const link = presignUrl({ ...common, method: "GET", url: new URL("/test.txt", host), expiresIn: 86_400 });
  const signature = "aeeed9bbccd4d02ee5c0109b86d86835f995330da4c265957d157751f604d404";
  assert.equal(new URL(link).searchParams.get("X-Amz-Signature"), signature);
  const temporary = { ...credentials, sessionToken: "to/ken" };
  const other = presignUrl({ ...common, credentials: temporary, method: "GET", url: new URL(link), expiresIn: 1 });
  assert.match(other, /&X-Amz-Security-Token=to%2Fken&/);
});
