int OWN_FUNCTION(void);

int OWN_FUNCTION(void) {
    return 1;
}
