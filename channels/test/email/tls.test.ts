/*
 * Checks that mail is read and sent over TLS only when the server's certificate is trusted, for
 * both implicit TLS and STARTTLS. The order matters: the probes and the first send need an
 * untrusted certificate, and all that follows needs it trusted.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { createMailProbe } from "../../src/email/index.ts";
import { dovecotMissing, sampleMail, startMailWorld } from "../../src/testing/index.ts";
import { mailerOf, sourceOf } from "./fixtures.ts";

for (const tls of ["implicit", "starttls"] as const) {
  test(
    `over ${tls} TLS mail is read and sent, once the certificate is trusted`,
    { skip: dovecotMissing },
    async (t) => {
      await using world = await startMailWorld({ tls });
      const box = await world.createMailbox();
      // Overrides apply to one side at a time, so the probe can relax the IMAP and the SMTP check
      // separately.
      const probe = async (imap: object, smtp: object) => {
        const account = {
          imap: { ...box.imap, connection_id: "new", ...imap },
          smtp: { ...box.smtp, connection_id: "new", ...smtp },
        };
        return (await createMailProbe().check(account, box.password, box.password)).reason;
      };
      const unchecked = { reject_unauthorized: false };
      const mail = {
        from: box.address,
        to: ["ann@customer.example"],
        subject: "Hi",
        text: "Hi",
        message_id: "<a@x>",
        idempotency_key: "k",
      };

      // Relaxing one side alone still gives tls_failed, which shows that both connections check
      // the certificate.
      assert.deepEqual(
        [await probe({}, unchecked), await probe(unchecked, {}), await probe(unchecked, unchecked)],
        ["tls_failed", "tls_failed", "ok"],
      );
      await assert.rejects(mailerOf(box).send(mail), { step: "connect" });

      // The default certificates belong to the whole process. Unless they are put back, the second
      // run of this loop would start with changed trust.
      const trustedBefore = getCACertificates();
      t.after(() => setDefaultCACertificates(trustedBefore));
      setDefaultCACertificates([world.certificate ?? ""]);
      await box.deliver(sampleMail());
      assert.equal((await sourceOf(box).fetchSince(0)).length, 1);
      await mailerOf(box).send(mail);
      assert.equal(world.smtp.received.length, 1);

      // The step in the error separates a loss before the content was sent from one during it, and
      // that decides whether a retry is harmless.
      world.smtp.failNext({ step: "rcpt_to", action: "hang_up" });
      await assert.rejects(mailerOf(box).send(mail), { step: "envelope" });
      world.smtp.failNext({ step: "data", action: "hang_up" });
      await assert.rejects(mailerOf(box).send(mail), { step: "data" });
    },
  );
}
