export {
  type CredentialKey,
  credentialKey,
  credentialKeyId,
  credentialKeyScope,
  CredentialNameError,
  type CredentialRef,
  credentialRef,
  isCredentialKey,
  isCredentialKeySegment,
  isCredentialRefName,
  parseCredentialKey,
} from "./names.ts";
export {
  type CredentialDescription,
  CredentialProvider,
  type CredentialRecord,
  type CredentialRecordDescription,
  type CredentialRecordEntry,
  type ResolvedCredential,
} from "./provider.ts";
