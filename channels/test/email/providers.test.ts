/*
 * Checks three lookups that need no network: which provider hosts an address, why a login was
 * refused, and which folders are worth syncing. Each is a table of inputs and expected answers,
 * with DNS replaced by a function.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { classifyMailFailure, detectMailbox, mailboxFoldersFrom } from "../../src/email/index.ts";

test("a provider is recognised by its preferred MX host, else by the domain", async () => {
  // Hosts are tried in order of preference until one is known, so the second row gets past
  // mx.own.example. A host must match on whole labels: notgoogle.com is not google.com.
  const cases: [email: string, exchanges: string[] | undefined, preset: string | undefined][] = [
    ["a@shop.example", ["ASPMX.L.Google.com.", "mxbiz1.qq.com"], "gmail"],
    ["a@shop.example", ["mx.own.example", "mxbiz1.qq.com"], "tencent_exmail"],
    ["a@shop.example", ["qiye163mx01.mxmail.netease.com"], "netease_qiye"],
    ["a@shop.example", ["notgoogle.com"], undefined],
    ["A@Foxmail.com", undefined, "qq"],
  ];
  for (const [email, exchanges, preset] of cases) {
    // The position in the list becomes the priority, and the reversed order forces the code to
    // sort. Without a list the lookup throws, which leaves only the domain to go by.
    const resolve = async () =>
      exchanges?.map((exchange, priority) => ({ exchange, priority })).reverse() ?? assert.fail("no DNS");
    assert.equal((await detectMailbox(email, resolve)).preset?.id, preset);
  }
  assert.deepEqual(await detectMailbox("no address"), { domain: "", mx_hosts: [], preset: undefined });
});

test("a refused login is explained by what the provider wants", () => {
  // The host matters as much as the text. In the last row "auth" is merely part of a host name and
  // must not be read as a failed login.
  const cases = [
    ["Command failed AUTHENTICATIONFAILED", "imap.qq.com", "app_password_required"],
    ["Command failed LOGIN failed.", "outlook.office365.com", "oauth_required"],
    ["Command failed SELECT Unsafe Login. Please contact us", "imap.163.com", "service_disabled"],
    ["getaddrinfo ENOTFOUND auth.example", "auth.example", "host_not_found"],
  ] as const;
  for (const [detail, host, reason] of cases) assert.equal(classifyMailFailure(detail, "imap", host).reason, reason);
});

test("the folders to sync are the inbox, the marked ones, and every spelling of a desk's", () => {
  assert.equal(mailboxFoldersFrom([]), undefined);
  // "Sent" is left out because the server marks "Outgoing" as the sent folder. INBOX is added
  // although it is not listed, and "Notes" matches nothing.
  const listed = ["Sent", "Outgoing", "brenmoor", "Brenmoor", "垃圾邮件", "Notes"];
  assert.deepEqual(mailboxFoldersFrom(listed, undefined, new Map([["Outgoing", "sent"]])), [
    "INBOX",
    "Outgoing",
    "brenmoor",
    "Brenmoor",
    "垃圾邮件",
  ]);
});
