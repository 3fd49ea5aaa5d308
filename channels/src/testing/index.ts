export { dovecotMissing } from "./dovecot.ts";
export { GmailStandIn, type StandInMail } from "./gmail-stand-in.ts";
export { type MailWorld, startMailWorld } from "./mail-world.ts";
export { type SampleMail, sampleMail } from "./sample-mail.ts";
export type { Delivery, MailInFolder, TestMailbox } from "./test-mailbox.ts";
export type { PlannedFault, ReceivedMail, SmtpFault, SmtpStep, TestSmtp } from "./test-smtp.ts";
