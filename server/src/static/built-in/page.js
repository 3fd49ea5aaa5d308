const who = document.querySelector("#who");
const problem = document.querySelector("#problem");
const setup = document.querySelector("#setup");

setup.addEventListener("submit", (event) => {
  event.preventDefault();
  void attempt(() => post("/v1/auth/setup-code", { code: setup.elements.code.value }));
});
// A link that is pasted into a tab which shows this page already doesn't load it again.
addEventListener("hashchange", () => void attempt(redeemEntryLink));
await attempt(async () => {
  await redeemEntryLink();
  await redeemInvitation();
});

/** A link that fails stays in the address bar: whoever has to sign in first can then load it again. */
async function redeemInvitation() {
  const token = /^\/invite\/([\w-]+)$/.exec(location.pathname)?.[1];
  if (!token) return;
  await post("/v1/invitations/accept", { token });
  history.replaceState(null, "", "/");
}

async function redeemEntryLink() {
  const token = new URLSearchParams(location.hash.slice(1)).get("plenvaro-enter");
  if (!token) return;
  history.replaceState(null, "", location.pathname);
  await post("/v1/auth/verify", { token });
}

/** Whatever comes of signing in, the page then shows who is. */
async function attempt(signIn) {
  problem.textContent = "";
  await signIn().catch(showProblem);
  await showWhoIsSignedIn().catch(showProblem);
}

function showProblem(error) {
  problem.textContent = error.message;
}

async function showWhoIsSignedIn() {
  const me = await fetch("/v1/me");
  if (me.ok) {
    const { person } = (await me.json()).data;
    who.textContent = `已登录：${person.name}（${person.email}）`;
    setup.hidden = true;
    return;
  }
  const isShared = (await (await fetch("/app/bootstrap.json")).json()).login === "shared";
  who.textContent = isShared ? "还没有登录。" : "还没有登录。请打开服务启动时印出的进门链接；重新启动会印出新的。";
  setup.hidden = !isShared;
}

async function post(path, body) {
  const headers = { "content-type": "application/json" };
  const response = await fetch(path, { method: "POST", headers, body: JSON.stringify(body) });
  if (!response.ok) throw new Error((await response.json()).error.message);
}
