/** What is wrong with one entry of a role's `browser_scope`, if anything. */
export function badBrowserScope(entry: string): string | undefined {
  const trimmed = entry.trim();
  if (trimmed === "") return "browser_scope 里不能有空串";
  if (/[/:]/.test(trimmed)) return `只写域名，不要协议 / 路径 / 端口：${entry}`;
  const host = trimmed.replace(/^\*\./, "");
  // "*.example.com" has lost its prefix by now, so a star left over, as in "a.*.com", is
  // misplaced.
  if (host === "" || host.includes("*")) return `通配只能写在最前面（*.example.com）：${entry}`;
  const labels = host.split(".");
  // A bare name such as "localhost" has one label and is refused; "a..com" fails on its empty
  // label.
  return labels.length >= 2 && labels.every(isLabel) ? undefined : `不是一个域名：${entry}`;
}

function isLabel(label: string): boolean {
  return /^[a-z0-9-]+$/i.test(label) && !label.startsWith("-") && !label.endsWith("-");
}
