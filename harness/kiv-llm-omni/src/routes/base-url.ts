/** What is wrong with the address of an endpoint, as the end of a sentence. It never quotes the address. */
export function baseUrlFault(text: string): string | undefined {
  const url = URL.parse(text);
  if (url === null || !/^https?:$/.test(url.protocol) || url.search !== "" || url.hash !== "") {
    return "must be an http or https address without a query";
  }
  if (url.username !== "" || url.password !== "") return "must not hold a user name or password";
  return undefined;
}

/** Where each account has an address of its own, the catalog knows only its pattern. */
export function isTemplate(baseUrl: string): boolean {
  return baseUrl.includes("{");
}
