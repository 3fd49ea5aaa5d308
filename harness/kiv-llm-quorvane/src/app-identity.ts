import manifest from "../package.json" with { type: "json" };

/** How the harness presents itself to the model API. All its packages have one version. */
export const APP_IDENTITY = { product: "kiv", version: manifest.version } as const;

/** Every request to a model provider carries them. */
export function attributionHeaders(): Record<string, string> {
  return { "user-agent": `${APP_IDENTITY.product}/${APP_IDENTITY.version}` };
}
