// How quick the parts are that a player would notice. Each file has one function, called here.
void document_benchmarks();
void json_benchmarks();
void preferences_benchmarks();

int main() {
    document_benchmarks();
    json_benchmarks();
    preferences_benchmarks();
}
