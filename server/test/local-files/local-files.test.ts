/*
 * Drives the local file tool through whole runs with a scripted model, then checks the rules
 * behind it by direct calls. In the first three tests startOwnComputer supplies the server, a home
 * folder and the model. Opening a matter starts a run that uses up the script in order. The number
 * given to resultBefore or promptOf counts model calls from the start of the test, so a script and
 * those numbers must change together.
 */
import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { sniffMedia } from "../../src/local-files/media.ts";
import { defaultLocalRoots, localPathProblem, systemTar, tooBroadToGrant } from "../../src/local-files/path-rules.ts";
import { dataOf, scratchDirectory } from "../../src/testing/index.ts";
import { calling, openMatter, toolNamesOf } from "../runs/run-kit.ts";
import { startOwnComputer } from "./owner-kit.ts";

const reading = (path: string) => calling("read_local_file", { path });
const ENDS = { text: "好。" };

test("a file outside the grants is read only after the card, and the run goes on", async (t) => {
  const script = [reading("~/Papers/plan.txt"), ENDS];
  // Three pairs for three runs of the same read: calls 1 and 2 stop at the card, 3 and 4 go on
  // after the approval, and 5 and 6 come after the grant is withdrawn.
  const { server, owner, home, ...kit } = await startOwnComputer(t, () => [...script, ...script, ...script]);
  const folder = join(home, "Papers");
  writeFileSync(join(folder, "plan.txt"), "launch in May");
  const { id } = await openMatter(owner, "读一下我的计划");
  await kit.settled(id);
  assert.doesNotMatch(await kit.resultBefore(2), /launch/);

  await kit.decide("approve");
  assert.match(await kit.resultBefore(4), /launch in May/);
  assert.ok((await kit.settled(id)).some(({ text }) => text === "文件夹「Papers」已允许读取，接着做刚才停下的那一步"));

  await server.restart();
  const grantedTo = async (person = owner) => (await dataOf(person.get<{ granted: [] }>("/v1/local-folders"))).granted;
  // The grant has outlived the restart, and it belongs to one brand: the owner has 1, a newly
  // added brand 0.
  assert.deepEqual([(await grantedTo()).length, (await grantedTo(await server.addBrand())).length], [1, 0]);
  await dataOf(owner.post("/v1/local-folders/withdraw", { folder }));
  await kit.settled((await openMatter(owner, "再读一次")).id);
  assert.match(await kit.resultBefore(6), /waiting_for_approval/);
  assert.deepEqual(server.reports, []);
});

test("a file of the home folder is allowed once; a link and the data directory get no further", async (t) => {
  // Calls 1 to 4 are the first run, which stops at the link. The approval starts call 5, which
  // reads the diary, and call 6 tries the link again.
  const { owner, home, ...kit } = await startOwnComputer(t, () => [
    reading("~/Downloads/a.png"),
    reading("~/Downloads/data/keys.json"),
    reading("~/Downloads/link"),
    ENDS,
    reading("~/diary"),
    reading("~/Downloads/link"),
    ENDS,
  ]);
  // With latin1 each escape becomes a single byte. UTF-8 would turn \x89 into two, and the PNG
  // signature would no longer match.
  writeFileSync(join(home, "Downloads", "a.png"), Buffer.from("\x89PNG\r\n\x1a\n", "latin1"));
  writeFileSync(join(home, "diary"), "dear diary");
  // The link lies in a readable folder but points outside it, so the card shows that the target
  // decides, not the place of the link.
  symlinkSync(join(home, "diary"), join(home, "Downloads", "link"));
  const { id } = await openMatter(owner, "看看这些文件");
  await kit.settled(id);
  assert.match(await kit.resultBefore(2), /image\/png/);
  assert.match(await kit.resultBefore(3), /数据目录/);
  assert.match(await kit.resultBefore(4), /waiting_for_approval/);

  await kit.decide("approve");
  assert.match(await kit.promptOf(5), /已允许这一次读取/);
  assert.match(await kit.resultBefore(6), /dear diary/);
  // The approval was for one read, and reading ~/diary has used it up. The link to that same file
  // therefore has to ask again.
  assert.match(await kit.resultBefore(7), /waiting_for_approval/);

  // A harmless-looking name that resolves to the root of the disk. It must be refused as too
  // broad, just like "~" itself.
  symlinkSync("/", join(home, "Papers", "all"));
  for (const [folder, status] of [
    ["~/Papers/all", 400],
    ["~", 400],
    ["Papers", 400],
    ["~/Downloads/data", 403],
  ]) {
    assert.equal((await owner.post("/v1/local-folders", { folder })).status, status, String(folder));
  }
});

test("a server that is not the person's computer has neither files nor a terminal", async (t) => {
  const { owner, model } = await startOwnComputer(t, () => [ENDS], { PLENVARO_TIER: "docker" });
  await openMatter(owner, "你好");
  assert.ok(!toolNamesOf(await model.received(1)).some((name) => /terminal|local_file/.test(name)));
  assert.equal((await owner.post("/v1/local-folders", { folder: "~/Papers" })).status, 403);
});

test("the rules for typed paths, broad folders, media and tar", (t) => {
  // The flag says whether Windows rules apply. No problem comes back as undefined, which turns
  // into "" and matches /^$/, so "//nas/share" is refused on Windows only.
  for (const [path, win, problem] of [
    ["/a\0", false, /看不见/],
    ["\\\\?\\C:\\a", true, /设备路径/],
    ["//nas/share", true, /网络共享/],
    ["//nas/share", false, /^$/],
    ["C:foo", true, /写全/],
    ["/a", true, /写全/],
    ["c:/a", true, /^$/],
  ] as const) {
    assert.match(localPathProblem(path, win) ?? "", problem, path);
  }
  // The home folder and whatever contains it are too broad, regardless of letter case or a
  // trailing backslash. Downloads, one level below, can be granted.
  const folders = ["C:\\", "c:\\users\\ANN\\", "C:\\Users", "C:\\Users\\Ann\\Downloads"];
  assert.deepEqual(
    folders.map((folder) => tooBroadToGrant(folder, true, "C:\\Users\\Ann")),
    [true, true, true, false],
  );
  // The first head begins like a PNG but lacks the rest of the signature, so no kind is found. The
  // two "ftyp" heads differ only in the brand after it: "qt  " gives mov, "isom" gives mp4.
  const heads = [
    "\x89PNG123",
    "\xff\xd8\xff",
    "RIFF\n\n\n\nWEBP",
    "GIF89a",
    "\0\0\0\0ftypqt  ",
    "\0\0\0\0ftypisom",
    "\x1aE\xdf\xa3",
  ];
  const kinds = heads.map((head) => sniffMedia(Buffer.from(head, "latin1"))?.ext);
  assert.deepEqual(kinds, [undefined, "jpg", "webp", "gif", "mov", "mp4", "webm"]);
  assert.equal(systemTar({ windir: "D:\\Win" }, "win32"), "D:\\Win\\System32\\tar.exe");

  const home = scratchDirectory(t);
  mkdirSync(join(home, "OneDrive", "Desktop"), { recursive: true });
  symlinkSync(join(home, "OneDrive", "Desktop"), join(home, "Desktop"));
  // Desktop is a link here, and the root comes back as the folder it points to, listed once.
  assert.deepEqual(defaultLocalRoots([""], home), [join(home, "OneDrive", "Desktop")]);
});
