/** An answer of the API with its envelope opened. Of `data` and `error`, the status says which is there. */
export interface Answer<Data> {
  status: number;
  headers: Headers;
  data: Data;
  error: { code: string; message: string; details?: unknown } | undefined;
}

/** Who a client is. */
export interface Caller {
  person_id: string;
  workspace_id: string;
  assignment_id: string;
  token: string;
}

type HeaderValues = Record<string, string>;

export class Client {
  /** What every request carries. */
  readonly headers: HeaderValues;
  /** Asked at each request: a restarted server has another port. */
  protected readonly url: () => string;

  constructor(url: () => string, headers: HeaderValues = {}) {
    this.url = url;
    this.headers = headers;
  }

  /** The same caller, with further or other headers. */
  with(headers: HeaderValues): Client {
    return new Client(this.url, { ...this.headers, ...headers });
  }

  get<Data = unknown>(path: string): Promise<Answer<Data>> {
    return this.request("GET", path);
  }

  post<Data = unknown>(path: string, body: unknown = {}): Promise<Answer<Data>> {
    return this.request("POST", path, body);
  }

  put<Data = unknown>(path: string, body: unknown = {}): Promise<Answer<Data>> {
    return this.request("PUT", path, body);
  }

  patch<Data = unknown>(path: string, body: unknown = {}): Promise<Answer<Data>> {
    return this.request("PATCH", path, body);
  }

  delete<Data = unknown>(path: string): Promise<Answer<Data>> {
    return this.request("DELETE", path);
  }

  /** For what is no JSON, either way. */
  fetch(path: string, init: Omit<RequestInit, "headers"> & { headers?: HeaderValues } = {}): Promise<Response> {
    return fetch(this.url() + path, { ...init, headers: { ...this.headers, ...init.headers } });
  }

  private async request<Data>(method: string, path: string, body?: unknown): Promise<Answer<Data>> {
    const content = body !== undefined && {
      body: JSON.stringify(body),
      headers: { "content-type": "application/json" },
    };
    const response = await this.fetch(path, { method, ...content });
    const text = await response.text();
    const { data, error } = (text === "" ? {} : JSON.parse(text)) as Answer<Data>;
    return { status: response.status, headers: response.headers, data, error };
  }
}

/** A client that is signed in, and names its assignment. */
export class Person extends Client implements Caller {
  readonly person_id: string;
  readonly workspace_id: string;
  readonly assignment_id: string;
  readonly token: string;

  constructor(url: () => string, { person_id, workspace_id, assignment_id, token }: Caller) {
    super(url, { authorization: `Bearer ${token}`, "x-assignment": assignment_id });
    this.person_id = person_id;
    this.workspace_id = workspace_id;
    this.assignment_id = assignment_id;
    this.token = token;
  }
}

/** The data of an answer that has to be a success. */
export async function dataOf<Data>(request: Promise<Answer<Data>>): Promise<Data> {
  const { status, data, error } = await request;
  if (status >= 300) throw new Error(`${status} ${JSON.stringify(error)}`);
  return data;
}

/** What a browser would send back: the name and value of the first cookie that an answer sets. */
export function cookieOf({ headers }: Pick<Answer<unknown>, "headers">): string {
  const [cookie] = headers.getSetCookie()[0]?.split(";") ?? [];
  if (!cookie) throw new Error("The answer sets no cookie.");
  return cookie;
}
