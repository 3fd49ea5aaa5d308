import { SandboxEscalationError } from "./sandbox-errors.ts";
import type { SandboxMode } from "./sandbox-mode.ts";

/** What a tool takes beside its own arguments when a call may ask for another mode. */
export interface EscalationArguments {
  /** The mode that this one call needs. */
  readonly sandbox_permissions?: SandboxMode | undefined;
  /** Tells the approver in one sentence why. */
  readonly justification?: string | undefined;
}

/** Both or neither have to be there. */
export function validateEscalationArgs(sandboxPermissions: unknown, justification: string | undefined): void {
  if (sandboxPermissions !== undefined && justification === undefined) {
    throw new SandboxEscalationError("invalid escalation: sandbox_permissions requires a justification");
  }
  if (sandboxPermissions === undefined && justification !== undefined) {
    throw new SandboxEscalationError(
      "invalid escalation: justification is only valid together with sandbox_permissions",
    );
  }
  if (justification?.trim() === "") {
    throw new SandboxEscalationError("invalid justification: expected a non-empty sentence");
  }
}

/** A request for another mode as people read it, by language. */
export type EscalationReason = Readonly<Record<"en" | "zh" | "ja" | "es" | "fr" | "de" | "ru" | "pt", string>>;

export function escalationDisplayReason(mode: SandboxMode, justification: string): EscalationReason {
  return {
    en: `Run this call in sandbox mode "${mode}": ${justification}`,
    zh: `以沙盒模式“${mode}”运行此调用：${justification}`,
    ja: `この呼び出しをサンドボックスモード「${mode}」で実行します：${justification}`,
    es: `Ejecutar esta llamada en el modo de sandbox «${mode}»: ${justification}`,
    fr: `Exécuter cet appel dans le mode de bac à sable « ${mode} » : ${justification}`,
    de: `Diesen Aufruf im Sandbox-Modus „${mode}“ ausführen: ${justification}`,
    ru: `Выполнить этот вызов в режиме песочницы «${mode}»: ${justification}`,
    pt: `Executar esta chamada no modo de sandbox "${mode}": ${justification}`,
  };
}
