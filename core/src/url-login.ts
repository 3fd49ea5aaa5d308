/**
 * True when the login of a database address was cut short by a "/", "?" or "#" in its password. Parts of the login are
 * then taken for the host and the database, which are shown to people and named in errors.
 */
export function hasBrokenLogin(url: string): boolean {
  const afterHost = url.replace(/^[^/]*\/\/[^/?#]*/, "");
  return afterHost.replace(/[?&]\w+=[^&]*/g, "").includes("@");
}
