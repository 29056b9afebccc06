/** Values of the build that the maker sets before a release. */
export const build = {
  /**
   * The maker's Ed25519 public key (SPKI, base64) for the approvals that give an owner back the access. Its other half
   * stays with the maker; this one's was thrown away, so that nobody can approve until the maker's own stands here.
   */
  recoveryPublicKey: 'MCowBQYDK2VwAyEA4UAoZe2Q34HLnvHslVbnoGdttHFD8gJsFkdCN0DKhx0=',
  /** The mail server of a provisioning file that names none. */
  mailHost: 'smtp.example.com',
  /** The domain of that server's mailboxes, which also take mail for "name+anything". */
  mailDomain: 'example.com',
  /** What the application calls itself when it greets a mail server. */
  mailClientName: 'orvanta.local',
  /** The cloud that a new desktop joins, and that the page proposes. Nobody can own this name: the maker sets the real one. */
  CORVANET_SERVER: 'https://cloud.invalid',
  /** Goes into the key of everything that is sealed between a desktop and the cloud, so both must know the same. */
  staffTransportLabel: 'orvanta-staff-provisioning-v1',
  /** The first line of what the cloud signs of an owner's request. It is no secret. */
  ownerCommandLabel: 'orvanta-owner-command-v1',
} as const
