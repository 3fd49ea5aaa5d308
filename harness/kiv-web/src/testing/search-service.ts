import assert from "node:assert/strict";
import type { Page } from "./local-site.ts";

export interface Hit {
  readonly url: string;
  readonly title: string;
  readonly snippet: string;
}

interface Protocol {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  /** The members of a POST's JSON body, or the parameters of a GET: each with its value, or with its type. */
  readonly required: Readonly<Record<string, "string" | "number" | "object" | { readonly is: unknown }>>;
  readonly optional?: readonly string[];
}

/** A stand-in that refuses a wrong method, header or member. It answers a text as HTML, anything else as JSON. */
export function strictService(protocol: Protocol, answer: unknown): Page {
  const { method, headers = {}, required, optional = [] } = protocol;
  return ({ request, url, body, response }) => {
    assert.equal(request.method, method);
    for (const [name, value] of Object.entries(headers)) {
      if (request.headers[name] === value) continue;
      // As careless as some real ones: the refusal echoes the credential.
      return response.writeHead(401).end(`wrong ${name} ${String(request.headers[name])}`);
    }
    if (method === "POST") assert.equal(request.headers["content-type"], "application/json");
    const members: Record<string, unknown> = method === "GET" ? Object.fromEntries(url.searchParams) : JSON.parse(body);
    for (const [name, rule] of Object.entries(required)) {
      if (typeof rule === "string") assert.equal(typeof members[name], rule, `${name} must be of type ${rule}`);
      else assert.deepEqual(members[name], rule.is);
    }
    for (const name of Object.keys(members)) assert.ok(name in required || optional.includes(name), `unknown ${name}`);
    if (typeof answer === "string") return response.writeHead(200, { "content-type": "text/html" }).end(answer);
    return response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
  };
}

/** How a Messages endpoint answers after its model has searched and quoted each hit. */
export function messagesSearchAnswer(hits: readonly Hit[]): object {
  const found = hits.map(({ url, title }) => ({ type: "web_search_result", url, title, page_age: null }));
  const citations = hits.map(({ url, snippet }) => ({ url, cited_text: snippet }));
  return {
    content: [
      { type: "web_search_tool_result", content: found },
      { type: "text", text: "This is what I found.", citations },
    ],
  };
}
