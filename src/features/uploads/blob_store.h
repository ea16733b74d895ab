#pragma once
#include "uploads/storage_requests.h"

// The outside store for files of the community service. Every request needs a token that the service issues for it, for
// one name, size and type only.
namespace uploads {

struct BlobCredentials { std::string token, store; };

// A file as the store is to know it.
struct Blob {
    std::string pathname, mime;
    std::uint64_t size = 0;
};

// Whether the token is for exactly this file, and still holds.
Result<BlobCredentials> check_client_token(std::string token, const Blob& blob);

// All of it in one request.
Result<> put_blob(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                  const files::File& file);

// The same in parts, each with fresh credentials.
Result<Multipart> create_multipart(const Sending& sending, const BlobCredentials& credentials, const Blob& blob);
Result<Part> upload_multipart_part(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                                   const Multipart& multipart, std::uint32_t number, const files::File& file);
Result<> complete_multipart(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                            const Multipart& multipart, const std::vector<Part>& parts);

// To an address that the service has signed, which needs no credentials. The caller has checked the address.
Result<> put_zip_to_link(const Sending& sending, std::string link, const Blob& blob, const files::File& file);

}
