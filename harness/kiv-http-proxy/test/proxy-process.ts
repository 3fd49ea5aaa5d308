// Shows what a process does once it follows its proxy variables. It runs in a process of its own, whose state it changes.
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { clearedProxyEnv, installProxyFromEnvironment } from "../src/index.ts";

const address = String(process.argv[2]);
const names = ["http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "no_proxy", "NODE_USE_ENV_PROXY"];
const pick = (env: Record<string, string | undefined>): unknown[] => names.map((name) => env[name] ?? null);

const before = pick(process.env);
const uninstall = await installProxyFromEnvironment();
const answer = await fetch(address).then((response) => response.text());
const child = pick(childEnv());
const cleared = pick(childEnv(clearedProxyEnv()));
const own = pick(process.env);
await uninstall();
const after = await fetch(address).then(
  (response) => response.text(),
  () => "unreachable",
);
const isRestored = JSON.stringify([pick(process.env), pick(childEnv())]) === JSON.stringify([before, before]);
console.log(JSON.stringify({ answer, own, child, cleared, after, isRestored }));
