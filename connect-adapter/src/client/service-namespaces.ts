interface Executes<Options, Answer> {
  execute(actionId: string, input: Record<string, unknown>, options: Options): Promise<Answer>;
}

/** One service, with a function for each of its actions: `gmail.send_message(input, options)`. */
export type ServiceNamespace<Options, Answer> = Readonly<
  Record<string, (input: Record<string, unknown>, options: Options) => Promise<Answer>>
>;

/** What a promise has. With one of these, `await` and `Promise.resolve` would take the object for a promise. */
const PROMISE_MEMBERS: ReadonlySet<string> = new Set(["then", "catch", "finally"]);

export function makeServiceProxy<Options, Answer>(
  client: Executes<Options, Answer>,
  service: string,
): ServiceNamespace<Options, Answer> {
  return new Proxy(
    {},
    {
      get(_target, action) {
        if (typeof action === "symbol" || PROMISE_MEMBERS.has(action)) return undefined;
        return (input: Record<string, unknown>, options: Options) =>
          client.execute(`${service}.${action}`, input, options);
      },
    },
  );
}

/** The client, with every service that it has no member of that name for as a member. */
export function withServiceNamespaces<Options, Answer, Client extends Executes<Options, Answer>>(
  client: Client & Executes<Options, Answer>,
): Client & { readonly [service: string]: ServiceNamespace<Options, Answer> } {
  return new Proxy(client, {
    get(target, name) {
      if (name === "then") return undefined;
      const isOwn = typeof name === "symbol" || name in target;
      return isOwn ? (Reflect.get(target, name, target) as unknown) : makeServiceProxy(target, name);
    },
  }) as never;
}
