/**
 * Example settings of an identity provider, as an admin enters them. The certificate's private key doesn't exist any
 * more, so no user can log in through this provider.
 */
export const EXAMPLE_IDP = {
  provider: 'okta',
  idpEntityId: 'https://idp.example.com/entity',
  ssoUrl: 'https://idp.example.com/sso',
  certificate:
    'MIIBizCCATGgAwIBAgIUYBN0ZYSd2cD4YsOUmnOkkFsQGnIwCgYIKoZIzj0EAwIwGjEYMBYGA1UEAwwPaWRwLmV4YW1wbGUuY29tMCAXDTI2MTIyODEzMTQwNVoYDzIxMjYxMjA0MTMxNDA1WjAaMRgwFgYDVQQDDA9pZHAuZXhhbXBsZS5jb20wWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAAR99pwoEHp2gSjcxVhdLuLHnDBIlc09trWTEbKLrNhCR6VBPIcf7Sw7O7n3vYbW/iOA3N2DYIBl7iZ7hIPrNIZUo1MwUTAdBgNVHQ4EFgQUdJ/Nguw7PelzGfGVqk+voLJmX/swHwYDVR0jBBgwFoAUdJ/Nguw7PelzGfGVqk+voLJmX/swDwYDVR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNIADBFAiAP2W+84XitEKTN9SWmQSztr7UeJxw2k7F63R9vL11DqAIhALzQkbTi+0bbWhphBQGD+4ATtChkLbwHSIN7XeKIKdRy',
} as const
