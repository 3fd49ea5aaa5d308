/** Everything but writing files is allowed; files can be written below the roots. */
export function seatbeltProfileArgs(writableRoots: readonly string[]): string[] {
  const forms = [
    "(version 1)",
    "(allow default)",
    "(deny file-write*)",
    '(allow file-write* (literal "/dev/null"))',
    ...(writableRoots.length > 0 ? [`(allow file-write* ${writableRoots.map(subpath).join(" ")})`] : []),
  ];
  return ["-p", forms.join(" ")];
}

function subpath(root: string): string {
  return `(subpath "${root.replaceAll(/["\\]/g, "\\$&")}")`;
}
