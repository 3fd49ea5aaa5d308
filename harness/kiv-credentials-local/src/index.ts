export { LocalCredentialProvider, LocalCredentialProvider as default } from "./provider.ts";
