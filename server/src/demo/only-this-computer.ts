import { Socket } from "node:net";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const OWN_HOST = /^(?:localhost|127(?:\.\d{1,3}){3}|::1)$/;

/**
 * A newcomer may connect a mailbox or a shop of their own. What went out through it would be real, while its card says
 * "demo". So the process reaches no other computer.
 */
export function reachOnlyThisComputer(): void {
  const connect = Reflect.get(Socket.prototype, "connect") as (this: Socket, ...args: unknown[]) => Socket;
  Socket.prototype.connect = function (this: Socket, ...args: unknown[]) {
    const [target, second] = args.flat();
    const host = isRecord(target) ? target.host : second;
    if (typeof host !== "string" || OWN_HOST.test(host)) return connect.apply(this, args);
    return this.destroy(new Error(`演示不连别的电脑：${host}`));
  };
}
