import type { SignInView } from "@plenvaro/api";
import { cutText } from "@plenvaro/contracts/text";
import type { SignInPrompt, SignInSession } from "@plenvaro/kiv-adapter";

/** A sign-in listens on a port, so one that is never finished has to end. */
const SIGN_IN_MS = 10 * 60_000;

/** One sign-in from its start until it has settled: the page to open, and the question that waits for the person. */
export class SignInAttempt {
  readonly view: SignInView = { state: "running" };
  /** Never rejects: the view tells how it ended. */
  readonly settled: Promise<void>;
  /** There is something to show: the question, which comes after the page, or the end. */
  readonly shown: Promise<void>;
  private readonly controller = new AbortController();
  private readonly asked = Promise.withResolvers<void>();
  private waiting: PromiseWithResolvers<string> | undefined;

  constructor(signIn: (session: SignInSession) => Promise<void>) {
    const timer = setTimeout(() => this.cancel("登录超时了，再登录一次"), SIGN_IN_MS).unref();
    const session: SignInSession = {
      signal: this.controller.signal,
      notify: (event) => {
        if (event.type === "auth-url") this.view.url = event.url;
      },
      prompt: (prompt) => this.ask(prompt),
    };
    this.settled = signIn(session)
      .then(
        () => this.end({ state: "done" }),
        (error: unknown) => this.end({ state: "failed", error: failureText(error) }),
      )
      .finally(() => clearTimeout(timer));
    this.shown = Promise.race([this.asked.promise, this.settled]);
  }

  /** False when no question waits. */
  answer(value: string): boolean {
    const { waiting } = this;
    this.dropQuestion();
    waiting?.resolve(value);
    return waiting !== undefined;
  }

  cancel(why = "登录已取消"): void {
    const reason = new Error(why);
    this.waiting?.reject(reason);
    this.controller.abort(reason);
  }

  private ask({ message, placeholder, signal }: SignInPrompt): Promise<string> {
    this.waiting = Promise.withResolvers();
    this.view.question = { message, placeholder };
    signal?.addEventListener("abort", () => this.dropQuestion(), { once: true });
    this.asked.resolve();
    return this.waiting.promise;
  }

  private dropQuestion(): void {
    this.waiting = undefined;
    delete this.view.question;
  }

  private end(outcome: SignInView): void {
    this.dropQuestion();
    delete this.view.url;
    Object.assign(this.view, outcome);
  }
}

export function failureText(error: unknown): string {
  return cutText((error instanceof Error && error.message) || "没有说原因", 200);
}
